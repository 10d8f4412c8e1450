import { type ReactNode, useRef, useState } from "react";
import { Popup } from "../../app/popup/Popup.tsx";

interface StatusMenuProps {
  /** What stands in the status bar. */
  face: ReactNode;
  tip: string;
  children(close: () => void): ReactNode;
}

/** An entry of the status bar that opens a menu above it. */
export function StatusMenu({ face, tip, children }: StatusMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      <button
        ref={button}
        type="button"
        className="estatus-item"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        data-tip={tip}
        onClick={() => setOpen(!isOpen)}
      >
        {face}
      </button>
      {isOpen && (
        <Popup anchor={button} onClose={close} role="menu" aria-label={tip}>
          {children(close)}
        </Popup>
      )}
    </>
  );
}
