import { Button, IconButton } from "../../app/controls/Button.tsx";
import type { Target } from "../../lib/target.ts";
import { openTarget } from "../../services/targets.ts";

export interface Note {
  text: string;
  undo?(): void;
  /** What the text speaks of. */
  target?: Target | undefined;
}

export function NoteLine({ text, undo, target, onDismiss }: Note & { onDismiss(): void }) {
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
