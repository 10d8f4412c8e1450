/*
 * Shows a request to run something, with its risk, command and arguments, and sends the user's
 * choice through resolveCard. A tool name that parses as an MCP one adds a logo, a readable title
 * and two allowlist buttons. If that tool is already allowlisted, the card draws nothing and
 * answers by itself, and it only appears when that answer fails to arrive. Once resolved or
 * expired, the outcome replaces the buttons.
 */
import { useEffect, useState } from "react";
import { allowMcpTool, isMcpToolAllowlisted } from "../../agents/permissions/mcpAllowlist.ts";
import { AgreedText } from "../../app/controls/AgreedText.tsx";
import { Button } from "../../app/controls/Button.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { withKeyNames } from "../../lib/keyNames.ts";
import {
  getMcpBrand,
  getMcpToolTitle,
  humanizeToolName,
  parseMcpToolName,
} from "../../services/mcp/index.ts";
import type { ConfirmCard } from "../rows/types.ts";
import { useThreadActions } from "../state/threadActions.ts";
import { argEntries } from "./argumentTexts.ts";
import { confirmOptions } from "./confirmOptions.ts";

/**
 * A risk without an entry here is shown as its raw value, because the lookup falls back to it.
 */
const RISK_LABELS = {
  read_only: "Read-only",
  modifies_local: "Modifies local files",
  modifies_remote: "Modifies remote / runs commands",
} as const;

/**
 * What the card needs to know of an MCP tool. The full name and the server name both serve as
 * allowlist entries: the first covers one tool, the second all tools of the server.
 */
interface McpTool {
  /** `<server>__<tool>` */
  name: string;
  server: string;
  label: string;
  title: string;
}

/**
 * Null means that the name doesn't parse as an MCP tool, which also covers a card without a tool,
 * since the name then defaults to an empty string. The title falls back to a readable form of the
 * tool part when none is known.
 */
function mcpToolOf(name = ""): McpTool | null {
  const parsed = parseMcpToolName(name);
  if (!parsed) return null;
  const title = getMcpToolTitle(name) ?? humanizeToolName(parsed.tool);
  return { name, server: parsed.server, label: getMcpBrand(parsed.server).label, title };
}

/**
 * An empty string means that the card is still open, and the component uses it as that flag. A
 * resolved card keeps its result even if it has expired too: "once" gives "Allowed (once)", "skip"
 * gives "Skipped".
 */
function outcomeOf({ resolved, expired }: ConfirmCard): string {
  if (resolved === undefined) return expired ? "Not answered" : "";
  return resolved === "skip" ? "Skipped" : `Allowed (${resolved})`;
}

export function PermissionCard({ card }: { card: ConfirmCard }) {
  const { resolveCard } = useThreadActions();
  const mcp = mcpToolOf(card.tool);
  const isAllowed = useAutomaticApproval(card, mcp);
  // Stands after the hooks, which have to run in the same order on each render.
  if (isAllowed) return null;

  const { id, title, detail, risk, command } = card;
  const outcome = outcomeOf(card);
  const choose = (choice: string) => void resolveCard(id, { kind: "confirm", choice });
  // Takes a server name or a full tool name, whichever button was pressed. The entry is stored
  // first, then this request is answered with "always".
  const allowAlways = (name: string) => {
    allowMcpTool(name);
    choose("always");
  };
  const args = argEntries(card.args);
  return (
    <section
      className={`request-card is-${risk ?? "modifies_local"} ${outcome ? "is-settled" : ""}`}
      aria-label={title}
    >
      <header className="request-head">
        {mcp ? <McpLogo id={mcp.server} size={20} /> : <Codicon name="lock" size={14} />}
        {card.agent && <span className="request-agent">{card.agent}</span>}
        <span className="request-title">{mcp ? `Run ${mcp.label} ${mcp.title}` : title}</span>
        {outcome && command && (
          <code className="request-done-command" data-tip={command}>
            {command}
          </code>
        )}
        {outcome ? (
          <span className="request-tag">{outcome}</span>
        ) : (
          risk && <span className="request-tag">{RISK_LABELS[risk] ?? risk}</span>
        )}
      </header>
      {detail && <AgreedText className="request-detail" text={detail} />}
      {!outcome && command && <AgreedText className="request-command" text={command} />}
      {args.length > 0 && (
        <dl className="request-args">
          {args.map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{outcome ? value : <AgreedText text={value} />}</dd>
            </div>
          ))}
        </dl>
      )}
      {!outcome && (
        <div className="request-actions">
          {confirmOptions(card).map(({ label, choice }, index) => (
            <Button
              key={choice}
              variant={index === 0 && choice !== "skip" ? "primary" : "secondary"}
              data-tip={index === 0 ? withKeyNames("⌘↵ in the empty message field") : undefined}
              onClick={() => choose(choice)}
            >
              {label}
            </Button>
          ))}
          {mcp && (
            <>
              <Button
                variant="quiet"
                data-tip={`Run every ${mcp.label} tool from now on without asking`}
                onClick={() => allowAlways(mcp.server)}
              >
                Allowlist {mcp.label}
              </Button>
              <Button
                variant="quiet"
                data-tip={`Run ${mcp.name} from now on without asking`}
                onClick={() => allowAlways(mcp.name)}
              >
                Allowlist tool
              </Button>
            </>
          )}
          <small className="request-keys">
            {withKeyNames("⌘↵")}: {confirmOptions(card)[0]?.label}
          </small>
        </div>
      )}
    </section>
  );
}

/**
 * Says yes in the user's place to a tool of an MCP server that they have allowed for good. Other tools may
 * carry the name of such a server; they always ask. When the answer doesn't arrive, the card appears.
 */
function useAutomaticApproval({ id, resolved, expired }: ConfirmCard, mcp: McpTool | null): boolean {
  const { resolveCard } = useThreadActions();
  // Set when the automatic answer didn't arrive. It makes isDue false, so the card shows up and
  // the answer isn't sent again in a loop.
  const [isLost, setLost] = useState(false);
  const isAllowed = mcp !== null && isMcpToolAllowlisted(mcp.name);
  // True only while an answer is still owed: the tool is allowlisted and the card is neither
  // resolved, expired nor given up on.
  const isDue = isAllowed && resolved === undefined && !expired && !isLost;
  useEffect(() => {
    if (!isDue) return;
    let isCurrent = true;
    void resolveCard(id, { kind: "confirm", choice: "once" }).then((arrived) => {
      if (isCurrent && !arrived) setLost(true);
    });
    // Keeps a late reply from marking the card as lost after it was unmounted or its answer
    // stopped being due.
    return () => {
      isCurrent = false;
    };
  }, [isDue, id, resolveCard]);
  return isDue;
}
