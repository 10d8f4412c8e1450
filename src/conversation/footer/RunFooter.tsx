/*
 * Lays out the line under a session: its branch, facts about a cloud run, the terminal button, the
 * caller's controls, then the agent type and the context gauge. The branch lookup and the terminal
 * use the session's folder or, failing that, the open workspace root, while the host lookups go by
 * the session's folder alone. A `cloud` object changes several items at once: it supplies the
 * branch, adds the run's facts and turns the agent type to cloud. The gauge and the agent type
 * menu each keep their own open state.
 */
import { type ReactNode, useRef, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuLabel } from "../../app/menu/MenuRows.tsx";
import { Popup } from "../../app/popup/Popup.tsx";
import { useBranch } from "../../app/useBranch.ts";
import { useAwayHost, useHost } from "../../app/useHost.ts";
import { useStored } from "../../app/useStored.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import type { CloudThreadInfo } from "../state/types.ts";
import { ContextGauge } from "./ContextWindow.tsx";
import type { ContextUsage } from "./contextUsage.ts";
import "./runFooter.css";

interface Props {
  usage: ContextUsage;
  /** Where the session works. */
  folder?: string | undefined;
  /**
   * Its mere presence marks the session as a cloud one, whatever fields are filled in.
   */
  cloud?: CloudThreadInfo | undefined;
  /**
   * Without it the cloud row of the agent type menu is disabled. A session that also has no cloud
   * info and no host in its folder address shows no agent type at all.
   */
  onHandoff?: (() => void) | undefined;
  onCompact?: (() => void) | undefined;
  /**
   * Gets the session's folder, or the workspace root if the session has none.
   */
  onOpenTerminal?: ((folder: string) => void) | undefined;
  /**
   * Goes to the context gauge as its `onDebug`.
   */
  onDebugContext?: ((question: string) => void) | undefined;
  /** Further controls. */
  children?: ReactNode;
}

/** Where the session works, and how much room its conversation has left. */
export function RunFooter(props: Props) {
  const { usage, folder, cloud, onHandoff, onCompact, onOpenTerminal, onDebugContext, children } = props;
  const openFolder = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  // With `||`, an empty folder falls back to the open root just as a missing one does.
  const place = folder || openFolder;
  const checkedOut = useBranch(place);
  // Asks about `folder`, not `place`: the fallback root is no sign of where the session itself
  // runs.
  const isAway = useAwayHost(folder) !== "";
  // A cloud run shows its own branch or none, never the one checked out here, which may have
  // nothing to do with it. For other sessions the local branch is shown unless the folder is on an
  // away host; the value is then false and the item is dropped.
  const branch = cloud ? cloud.branch : !isAway && checkedOut;
  return (
    <footer className="run-footer">
      {branch && (
        <span className="run-footer-item run-footer-branch" data-tip="Current branch">
          <Icon name="git-branch" size={13} />
          <span>{branch}</span>
        </span>
      )}
      {cloud && <CloudFacts cloud={cloud} />}
      {onOpenTerminal && (
        <button
          type="button"
          className="run-footer-item"
          data-tip="Open the integrated terminal"
          onClick={() => onOpenTerminal(place)}
        >
          <Icon name="terminal" size={13} />
          Terminal
        </button>
      )}
      {children}
      <span className="run-footer-gap" />
      {(cloud || onHandoff || hostOfFolder(folder ?? "")) && (
        <AgentType folder={folder} cloud={cloud} onHandoff={onHandoff} />
      )}
      <ContextGauge usage={usage} onCompact={onCompact} onDebug={onDebugContext} />
    </footer>
  );
}

/**
 * Each fact appears only if it is known. A missing cost becomes 0, and a cost of 0 is hidden as
 * well, so a run without a price shows no amount.
 */
function CloudFacts({ cloud: { origin, duration, costUsd = 0 } }: { cloud: CloudThreadInfo }) {
  return (
    <>
      {origin && (
        <span className="run-footer-item" data-tip="Where this run was started">
          <Icon name="cloud" size={13} />
          from {origin}
        </span>
      )}
      {duration && (
        <span className="run-footer-item" data-tip="How long this run took">
          <Icon name="history" size={13} />
          {duration}
        </span>
      )}
      {costUsd > 0 && (
        <span className="run-footer-item" data-tip="Compute for this run">
          {formatUsd(costUsd, 4)}
        </span>
      )}
    </>
  );
}

/**
 * The button and its menu choose between two places to run. `cloud` decides which row is checked;
 * `host` only words the other choice. With a host called "buildbox" and no cloud info, the button
 * reads "buildbox" with a server icon and the first row says "That machine"; with an empty host
 * both turn to "Local" and "This machine".
 */
function AgentType({ folder, cloud, onHandoff }: Pick<Props, "folder" | "cloud" | "onHandoff">) {
  const isCloud = cloud !== undefined;
  const { host, isComingBack } = useHost(folder);
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const tip = isCloud
    ? "Agent type — this session ran on Tarnwick's machines."
    : `Agent type — this session runs ${host ? `on ${host}` : "locally"}. Click to hand it off to another agent type.`;
  // Shared by the popup's own dismissal and by both rows, so every way out resets the same flag.
  const close = () => setOpen(false);
  return (
    <>
      <button
        ref={button}
        type="button"
        className="run-footer-item run-footer-place"
        data-tip={tip}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon name={isCloud ? "cloud" : host ? "server" : "monitor"} size={13} />
        <span>
          {isCloud ? "Cloud" : host || "Local"}
          {isComingBack && " · reconnecting…"}
        </span>
        <Icon name="chevron-down" size={11} />
      </button>
      {open && (
        <Popup
          anchor={button}
          placement={{ align: "end" }}
          onClose={close}
          role="menu"
          aria-label="Run this session on"
        >
          <MenuLabel>Run this session on</MenuLabel>
          <button
            type="button"
            role="menuitemradio"
            aria-checked={!isCloud}
            className="menu-row"
            onClick={() => {
              // The menu closes before the move starts. For a session that isn't in the cloud,
              // `cloud` is undefined and the press does nothing beyond closing, which suits a row
              // that is already checked.
              close();
              cloud?.onMoveLocal?.();
            }}
          >
            <Icon name="monitor" size={15} />
            <span className="menu-row-label">
              {host || "Local"}
              <small>{host ? "That machine" : "This machine"}, interactively</small>
            </span>
            {!isCloud && <Icon name="check" size={14} />}
          </button>
          <button
            type="button"
            role="menuitemradio"
            aria-checked={isCloud}
            className="menu-row"
            disabled={!onHandoff}
            onClick={() => {
              // The row is disabled without `onHandoff`, so a press that gets here has something
              // to call.
              close();
              onHandoff?.();
            }}
          >
            <Icon name="cloud" size={15} />
            <span className="menu-row-label">
              Cloud agent
              <small>Hand off to run remotely in an ephemeral sandbox</small>
            </span>
            {isCloud && <Icon name="check" size={14} />}
          </button>
        </Popup>
      )}
    </>
  );
}
