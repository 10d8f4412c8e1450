import { Button, IconButton } from "../../app/controls/Button.tsx";

export interface Note {
  text: string;
  undo?(): void;
}

export function NoteLine({ text, undo, onDismiss }: Note & { onDismiss(): void }) {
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
      <IconButton icon="x" size={13} label="Dismiss" onClick={onDismiss} />
    </div>
  );
}
