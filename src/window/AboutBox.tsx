/*
 * Shows the version, commit, release track and components of the app, and copies them as text. The
 * details load once and are shared by later openings through a promise kept outside the component.
 * Until they arrive, rows show a placeholder and copying is disabled.
 */
import { useEffect, useState } from "react";
import { Button } from "../app/controls/Button.tsx";
import { Modal } from "../app/controls/Modal.tsx";
import type { AboutInfo } from "../lib/bridgeTypes.ts";
import { DEFAULT_BUILD_SETTINGS } from "../lib/buildSettings.ts";
import { aboutComponents, formatAboutText, loadAboutInfo } from "../services/aboutInfo.ts";
import { copyToClipboard } from "../services/clipboard.ts";
import "./aboutBox.css";

/**
 * Outlives the dialog, so opening it again doesn't load the details again.
 */
let loaded: Promise<AboutInfo> | null = null;

export function AboutBox({ onClose }: { onClose(): void }) {
  const [info, setInfo] = useState<AboutInfo | null>(null);
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    loaded ??= loadAboutInfo();
    // Runs after the first render even when the promise is already fulfilled, so info is null at
    // first on each opening.
    void loaded.then(setInfo);
  }, []);
  useEffect(() => {
    // Shows "Copied" for 1.5 seconds. The cleanup stops the timer if the dialog closes sooner.
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = () => {
    if (!info) return;
    void copyToClipboard(formatAboutText(info)).then(() => setCopied(true));
  };
  // A channel "beta" gives " (beta)"; "stable", or none yet, gives nothing.
  const track = info?.channel && (info.channel as string) !== "stable" ? ` (${info.channel})` : "";
  // An undefined value is shown as "…", and an empty one as a dash.
  const rows: [string, string | undefined][] = [
    ["Commit", info?.commit],
    ["Release Track", info?.channel],
    ...(info ? aboutComponents(info) : []),
    ["OS", info?.os],
  ];

  return (
    <Modal
      plain
      title="About Tarnwick"
      width={400}
      className="about"
      onClose={onClose}
      footer={
        <>
          <Button disabled={!info} onClick={copy}>
            {copied ? "Copied" : "Copy"}
          </Button>
          <Button variant="primary" data-autofocus onClick={onClose}>
            Close
          </Button>
        </>
      }
    >
      <img src="/logo.png" alt="" width="56" height="56" />
      <h2>Tarnwick</h2>
      <p>Ordivex</p>
      <p>
        Version {info?.version ?? DEFAULT_BUILD_SETTINGS.version}
        {track}
      </p>
      <dl className="selectable">
        {rows.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value === undefined ? "…" : value || "—"}</dd>
          </div>
        ))}
      </dl>
    </Modal>
  );
}
