/*
 * Lists the hosts the app must reach and checks on request whether the control plane answers. The
 * list is worked out once when the module loads and serves both the display and the copy button.
 * The check turns each outcome, failures included, into a sentence that the page shows in place of
 * its hint.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { SettingsPageHeader, SettingsRow, SettingsSection } from "../../app/controls/SettingsRows.tsx";
import { useAction } from "../../app/useAction.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { controlPlaneBase, cpFetch, webAppBase } from "../../services/controlPlane/index.ts";

const hostOf = (address: string): string => URL.parse(address)?.host ?? address;

/**
 * Addresses on the same host collapse into one entry, which also lets the domain serve as the
 * React key.
 */
const REQUIRED_DOMAINS = [
  ...new Set(
    [controlPlaneBase(), webAppBase(), buildSettings.downloadsBase, "https://openrouter.ai"].map(hostOf),
  ),
];

/** Answers what the user reads. */
async function checkConnection(): Promise<string> {
  // This clock isn't moved by changes to the system time, so the difference is a true duration.
  const started = performance.now();
  try {
    const { ok, status } = await cpFetch(`${controlPlaneBase()}/health`);
    // Measured until the response is there, without reading its body. From 100.2 to 142.9 gives 43
    // ms.
    const ms = Math.round(performance.now() - started);
    return ok
      ? `Connected — control plane reachable in ${ms} ms.`
      : `Reached control plane (HTTP ${status}) in ${ms} ms.`;
  } catch (error) {
    // Returned as text instead of thrown, so a failed connection appears as a result like the
    // others.
    return `Failed to reach control plane: ${messageOf(error)}`;
  }
}

export function NetworkPage() {
  const [result, setResult] = useState("");
  const { busy, run } = useAction();
  const check = async () => {
    // Clearing first brings back the hint during the check, so an old result isn't taken for the
    // new one.
    setResult("");
    setResult(await checkConnection());
  };
  return (
    <>
      <SettingsPageHeader title="Network" />
      <DomainsSection />
      <SettingsSection title="Network Diagnostics">
        <SettingsRow
          label="Connectivity"
          description={<span role="status">{result || "Check that the control plane is reachable."}</span>}
        >
          <Button busy={busy} onClick={() => void run(check)}>
            {busy ? "Running…" : "Run Diagnostic"}
          </Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}

function DomainsSection() {
  // Only the display depends on this: the domains can be copied while they are hidden.
  const [areShown, setShown] = useState(false);
  return (
    <SettingsSection title="Required Domains">
      <SettingsRow
        label="Allowlist these domains"
        description={
          <>
            Domains the desktop app must be able to reach.
            {areShown && (
              <span className="set-domains selectable">
                {REQUIRED_DOMAINS.map((domain) => (
                  <code key={domain}>{domain}</code>
                ))}
              </span>
            )}
          </>
        }
      >
        <CopyButton className="btn is-secondary" label="Copy Domains" text={REQUIRED_DOMAINS.join("\n")} />
        <Button variant="quiet" aria-expanded={areShown} onClick={() => setShown(!areShown)}>
          {areShown ? "Hide" : "Show"}
        </Button>
      </SettingsRow>
    </SettingsSection>
  );
}
