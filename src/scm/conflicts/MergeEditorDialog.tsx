import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { useAction } from "../../app/useAction.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { DiffEditor } from "../../conversation/diffEditor/DiffEditor.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import { type ConflictVersions, getConflictVersions, markResolved } from "../../services/git/conflicts.ts";
import { isNoText, readFile, writeFile } from "../../services/orchestrator/workspace.ts";
import { ask } from "../repository/ask.ts";
import type { RepositoryProps } from "../repository/useRepository.ts";
import { type ConflictChoice, hasConflictMarkers, resolveConflictMarkers } from "./conflictMarkers.ts";
import { ResultEditor } from "./ResultEditor.tsx";

interface MergeEditorDialogProps extends RepositoryProps {
  path: string;
  onClose(): void;
}
interface Loaded extends ConflictVersions {
  /** As it was found. */
  file: string;
}

const NO_TEXT =
  "This file isn’t UTF-8 text, so its sides can’t be joined here. Close this, then take one with “Ours” or “Theirs”.";
const CHOICES: [ConflictChoice, string][] = [
  ["current", "Accept Current"],
  ["incoming", "Accept Incoming"],
  ["both", "Accept Both"],
];

/** One file in conflict: its text with the marks, to be made into what it shall be. */
export function MergeEditorDialog({ repository, path, onClose }: MergeEditorDialogProps) {
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const [result, setResult] = useState("");
  const [comparing, setComparing] = useState(false);
  const { busy, run } = useAction();
  const [problem, setProblem] = useState("");
  const { root } = repository;
  useEffect(() => {
    let left = false;
    const read = async () => {
      const [{ content }, versions] = await Promise.all([
        readFile(path, root),
        getConflictVersions(path, root),
      ]);
      if (left) return;
      setLoaded({ ...versions, file: content });
      setResult(content);
    };
    read().catch((error: unknown) => {
      const message = messageOf(error);
      if (!left) setProblem(isNoText(message) ? NO_TEXT : message);
    });
    return () => {
      left = true;
    };
  }, [path, root]);

  const hasMarkers = !loaded || hasConflictMarkers(result, loaded);
  const save = async () => {
    const { ok, output } = await repository.run(async () => {
      await writeFile(path, result, root);
      return markResolved(path, root);
    });
    if (ok) onClose();
    else setProblem(output);
  };
  const close = async () => {
    const isChanged = loaded !== null && result !== loaded.file;
    if (!isChanged || (await ask("Close the merge editor? Your changes to the result are lost.", "Close")))
      onClose();
  };
  return (
    <Modal
      title={`Resolve · ${path}`}
      width={1100}
      className="merge-dialog"
      onClose={() => void close()}
      footer={
        <>
          <Button className="merge-compare" disabled={!loaded} onClick={() => setComparing(!comparing)}>
            {comparing ? "Edit result" : "Compare sides"}
          </Button>
          {CHOICES.map(([choice, label]) => (
            <Button
              key={choice}
              disabled={!loaded || comparing}
              onClick={() => setResult(resolveConflictMarkers(result, choice, loaded ?? undefined))}
            >
              {label}
            </Button>
          ))}
          <Button onClick={() => void close()}>Cancel</Button>
          <Button
            variant="primary"
            busy={busy}
            disabled={hasMarkers}
            data-tip={hasMarkers ? "Resolve all conflict markers first" : "Save & mark resolved"}
            onClick={() => void run(save)}
          >
            Save & Resolve
          </Button>
        </>
      }
    >
      {problem && <NoteLine note={failureNote(problem)} />}
      {loaded && comparing && <DiffEditor path={path} before={loaded.ours} after={loaded.theirs} />}
      {loaded && !comparing && <ResultEditor path={path} value={result} onChange={setResult} />}
    </Modal>
  );
}
