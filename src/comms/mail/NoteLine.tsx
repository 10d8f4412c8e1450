import { useEffect } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import type { Target } from "../../lib/target.ts";
import { openTarget } from "../../services/targets.ts";

export interface Note {
  text: string;
  undo?(): void;
  /** The note says that all went well, and needn't stay. */
  isPassing?: boolean;
  /** The note speaks of the open message, and goes with it: above the next one it would be misread. */
  isOfMessage?: boolean;
  /** What the text speaks of. */
  target?: Target | undefined;
}

const PASSING_MS = 6000;

export function NoteLine({ note, onDismiss }: { note: Note; onDismiss(): void }) {
  const { text, undo, target } = note;
  const dismiss = useLatest(onDismiss);
  useEffect(() => {
    if (!note.isPassing) return;
    const timer = setTimeout(() => dismiss.current(), PASSING_MS);
    return () => clearTimeout(timer);
  }, [note, dismiss]);
  return (
    <div className="mail-note" role="status">
      <span className="selectable">{text}</span>
      {undo && (
        <Button
          variant="quiet"
          onClick={() => {
            undo();
            onDismiss();
          }}
        >
          Undo
        </Button>
      )}
      {target && (
        <Button variant="quiet" onClick={() => openTarget(target)}>
          Open
        </Button>
      )}
      <IconButton icon="x" size={13} label="Dismiss" onClick={onDismiss} />
    </div>
  );
}
