/*
 * Shows a modal with two tabs, the pull requests and the issues of one repository, and holds which
 * of them is chosen. The panel that isn't chosen is hidden rather than unmounted, so a change of
 * tab loses nothing that was typed or loaded. The pull requests are mounted with the modal, the
 * issues on their first showing.
 */
import { useState } from "react";
import { Modal } from "../../app/controls/Modal.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useWasShown } from "../../app/useWasShown.ts";
import { IssuesMode } from "./IssuesMode.tsx";
import { PullRequestsMode } from "./PullRequestsMode.tsx";
import "./pullRequests.css";

interface PullRequestsViewProps {
  root: string;
  /** To be shown first; default: the newest one. */
  number?: number | undefined;
  onClose(): void;
}

const MODES = [
  { id: "prs", label: "PRs", icon: "git-pull-request" },
  { id: "issues", label: "Issues", icon: "list" },
] as const;

/** Pull requests and issues of one repository. */
export function PullRequestsView({ root, number, onClose }: PullRequestsViewProps) {
  // `number` goes to the pull requests only, so this mode has to be the one that opens.
  const [mode, setMode] = useState<"prs" | "issues">("prs");
  return (
    <Modal title={mode === "prs" ? "Pull Requests" : "Issues"} width={1240} className="prs" onClose={onClose}>
      <div className="prs-modes" role="tablist">
        {MODES.map(({ id, label, icon }) => (
          <button key={id} type="button" role="tab" aria-selected={id === mode} onClick={() => setMode(id)}>
            <Icon name={icon} size={14} />
            {label}
          </button>
        ))}
      </div>
      <div className="prs-mode" hidden={mode !== "prs"}>
        <PullRequestsMode root={root} first={number} />
      </div>
      {/* Both keep their state once they are shown. */}
      <IssuesModeWhenShown root={root} shown={mode === "issues"} />
    </Modal>
  );
}

function IssuesModeWhenShown({ root, shown }: { root: string; shown: boolean }) {
  // Holds back the mounting, and with it the reading of issues, until the tab is first chosen.
  const wasShown = useWasShown(shown);
  return (
    <div className="prs-mode" hidden={!shown}>
      {wasShown && <IssuesMode root={root} shown={shown} />}
    </div>
  );
}
