/*
 * Renders one conflicted path as a list item with the buttons that settle it. A click on a side
 * goes through take, which inside the repository's run first lets mayTake ask about any loss and
 * only then resolves the file. Mark Resolved goes through finish, which reads the file again
 * before it marks it. The name opens the merge editor for the same path, while the repository's
 * busy state disables the buttons for sides and marking.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { baseName, parentPath } from "../../lib/paths.ts";
import {
  type ConflictSide,
  isOnlyOnOtherSide,
  markResolved,
  resolveConflictWithSide,
} from "../../services/git/conflicts.ts";
import type { SideNames } from "../../services/git/waiting.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { MergeEditorDialog } from "./MergeEditorDialog.tsx";
import { isResolvedByHand, lacksJoinedLines, listWithoutMarks } from "./resolvedByHand.ts";

interface ConflictRowProps extends RepositoryProps {
  path: string;
  /** The text has no marks any more. */
  isClean: boolean;
  /** Where "ours" and "theirs" would mislead; undefined until that is known. */
  sides: SideNames | null | undefined;
}

/** A file in conflict, with the ways to resolve it. */
export function ConflictRow({ repository, path, isClean, sides }: ConflictRowProps) {
  const { busy } = useRepositoryState(repository);
  const [isEditing, setEditing] = useState(false);
  const { root, run } = repository;
  // The first check that applies decides, so at most one question is asked: deletion, then work
  // done by hand, then lines that only the other side changed. When none applies, the side is
  // taken without asking.
  const mayTake = async (side: ConflictSide): Promise<boolean> => {
    if (await isOnlyOnOtherSide(path, side, root))
      return ask(`Delete ${path}? The side that you take doesn’t have this file.`, "Delete");
    if (await isResolvedByHand(path, root))
      return ask(`Replace what was resolved by hand in ${path}? This cannot be undone.`, "Replace");
    if (!(await lacksJoinedLines(path, side, root))) return true;
    const choice = side === "ours" ? "Accept Current" : "Accept Incoming";
    return ask(
      `Take the whole file ${path} from this side? What only the other side changed in it is lost. To keep that, click the file’s name and choose “${choice}”.`,
      "Take Whole File",
    );
  };
  // A refusal counts as a success with empty output, so that run doesn't get a failure for what
  // the user called off.
  const take = (side: ConflictSide) =>
    run(
      async () =>
        (await mayTake(side)) ? resolveConflictWithSide(path, side, root) : { ok: true, output: "" },
      { files: [path] },
    );
  const finish = () =>
    run(
      async () => {
        // isClean comes from an earlier reading and may be out of date, so the text is looked at
        // anew. An empty answer leaves clean undefined, and the file stays in conflict with a
        // message.
        const [clean] = await listWithoutMarks([path], root);
        return clean
          ? markResolved(path, root)
          : { ok: false, output: `${path} still holds conflict marks.` };
      },
      { files: [path] },
    );
  // With sides null the button keeps its plain label and tip; otherwise both use the name given
  // for that side.
  const sideButton = (side: ConflictSide, label: string, tip: string) => (
    <Button
      className="conflict-side"
      disabled={busy}
      data-tip={sides ? `Take the version of ${sides[side]}` : tip}
      onClick={() => void take(side)}
    >
      <span>{sides?.[side] ?? label}</span>
    </Button>
  );
  const place = parentPath(path);
  return (
    <li>
      <button
        type="button"
        className="conflict-name"
        data-tip={`${path} — open merge editor`}
        onClick={() => setEditing(true)}
      >
        <Icon name="git-merge" size={14} />
        <span className="change-file">{baseName(path)}</span>
        {place && <small className="change-place">{place}</small>}
      </button>
      <div className="conflict-choices">
        {isClean && (
          <Button disabled={busy} data-tip="Keep the file as it is now" onClick={() => void finish()}>
            Mark Resolved
          </Button>
        )}
        {sides !== undefined && (
          <>
            {sideButton("ours", "Ours", "Accept current (ours)")}
            {sideButton("theirs", "Theirs", "Accept incoming (theirs)")}
          </>
        )}
      </div>
      {isEditing && (
        <MergeEditorDialog repository={repository} path={path} onClose={() => setEditing(false)} />
      )}
    </li>
  );
}
