/*
 * Shows the issue that belongs to the current workspace root as a chip with a small menu. The chip
 * reads the issue from its store and renders again when the issue or the root changes; the menu
 * changes the store, and the chip follows from there.
 */
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuItem, MenuLabel } from "../../app/menu/MenuRows.tsx";
import { useStored } from "../../app/useStored.ts";
import { clearActiveIssue, getActiveIssue, onActiveIssueChanged } from "../../services/git/activeIssue.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { StatusMenu } from "./StatusMenu.tsx";

/**
 * Both sources are needed because `read` depends on both: another root may have another issue. The
 * two subscriptions end together.
 */
function subscribe(listener: () => void): () => void {
  const stops = [onActiveIssueChanged(listener), onWorkspaceRootChanged(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
const read = () => getActiveIssue(getWorkspaceRoot());

/** The issue that the user works on; nothing without one. */
export function ActiveIssueChip() {
  const issue = useStored(subscribe, read);
  if (!issue) return null;
  const { number, title, url, root } = issue;
  return (
    <StatusMenu
      tip={`Working on #${number}: ${title}`}
      face={
        <>
          <Icon name="git-pull-request" size={12} /> #{number}
        </>
      }
    >
      {(close) => (
        <>
          <MenuLabel>
            #{number} {title}
          </MenuLabel>
          <MenuItem
            label="Open issue on GitHub"
            onClick={() => {
              // Closes the menu before the page is opened, without waiting for the outcome.
              close();
              void openExternalUrl(url);
            }}
          />
          <MenuItem
            label="Stop working on this issue"
            onClick={() => {
              close();
              // Uses the root that the issue carries, not the one that is current at the click.
              clearActiveIssue(root);
            }}
          />
        </>
      )}
    </StatusMenu>
  );
}
