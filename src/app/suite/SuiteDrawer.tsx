import { type ReactNode, useEffect } from "react";
import { IconButton } from "../controls/Button.tsx";
import { leaveField } from "../leaveField.ts";
import { isFocusLost, rememberFocus } from "../lostFocus.ts";
import "./suiteDrawer.css";

interface SuiteDrawerProps {
  title: ReactNode;
  /** What it shows, for a screen reader: "Issue OPS-12". */
  label: string;
  onClose(): void;
  children: ReactNode;
}

/**
 * One record beside the list or board that it belongs to; both lie in an element of the class "suite-split".
 * Escape closes it, and the focus goes back to what had opened it.
 */
export function SuiteDrawer({ title, label, onClose, children }: SuiteDrawerProps) {
  useEffect(() => {
    const giveBack = rememberFocus();
    return () => {
      if (isFocusLost()) giveBack();
    };
  }, []);
  return (
    <aside
      className="suite-drawer"
      aria-label={label}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.stopPropagation();
        leaveField();
        onClose();
      }}
    >
      <header>
        <strong>{title}</strong>
        <IconButton icon="x" label="Close" onClick={onClose} />
      </header>
      <div className="suite-drawer-body">{children}</div>
    </aside>
  );
}
