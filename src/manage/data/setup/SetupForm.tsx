import type { ReactNode } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { useAction } from "../../../app/useAction.ts";

/** Runs a change of the setup; a text that it ends with is shown. Answers whether it worked. */
export type Change = (work: () => Promise<unknown>) => Promise<boolean>;

interface SetupFormProps {
  action: string;
  disabled: boolean;
  onSubmit(): Promise<unknown>;
  children: ReactNode;
}

/** Fields with the button that makes something of them, once at a time. */
export function SetupForm({ action, disabled, onSubmit, children }: SetupFormProps) {
  const { busy, run } = useAction();
  return (
    <form
      className="data-setup-form"
      onSubmit={(event) => {
        event.preventDefault();
        if (!disabled) void run(onSubmit);
      }}
    >
      {children}
      <Button type="submit" icon="plus" busy={busy} disabled={disabled}>
        {action}
      </Button>
    </form>
  );
}
