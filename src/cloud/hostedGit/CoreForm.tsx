import type { ReactNode } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useAction } from "../../app/useAction.ts";

interface CoreFormProps {
  title: string;
  /** What the button says, also while it works and while something is missing. */
  action: (busy: boolean) => string;
  isComplete: boolean;
  /** The form shows the error when this rejects. */
  onSubmit(): Promise<void>;
  onCancel(): void;
  children: ReactNode;
}

/** Makes a new record, above the list that it will stand in. */
export function CoreForm({ title, action, isComplete, onSubmit, onCancel, children }: CoreFormProps) {
  const { busy, error, run } = useAction();
  return (
    <form
      className="core-form"
      aria-label={title}
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete) void run(onSubmit);
      }}
    >
      <h3>{title}</h3>
      {children}
      <SuiteError text={error} />
      <div className="core-buttons">
        <Button disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" busy={busy} disabled={!isComplete}>
          {action(busy)}
        </Button>
      </div>
    </form>
  );
}
