import type { ReactNode } from "react";
import { MenuButton } from "../../app/menu/MenuButton.tsx";

interface StatusMenuProps {
  /** What stands in the status bar. */
  face: ReactNode;
  tip: string;
  children(close: () => void): ReactNode;
}

/** An entry of the status bar that opens a menu above it. */
export const StatusMenu = ({ face, tip, children }: StatusMenuProps) => (
  <MenuButton
    label={tip}
    button={(props) => (
      <button {...props} type="button" className="estatus-item" data-tip={tip}>
        {face}
      </button>
    )}
  >
    {children}
  </MenuButton>
);
