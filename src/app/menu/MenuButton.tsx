import { type ReactNode, type RefObject, useRef, useState } from "react";
import { Popup, type PopupProps } from "../popup/Popup.tsx";

interface TriggerProps {
  ref: RefObject<HTMLButtonElement | null>;
  "aria-haspopup": "menu";
  "aria-expanded": boolean;
  onClick(): void;
}

export interface MenuButtonProps extends Pick<PopupProps, "placement" | "className"> {
  /** Name of the menu for a screen reader. */
  label: string;
  /** Draws the button, with these properties on it. */
  button(props: TriggerProps): ReactNode;
  /** The rows; one that is done with the menu closes it. */
  children(close: () => void): ReactNode;
}

/** A button that opens and closes a menu beside it. */
export function MenuButton({ label, button, children, ...popup }: MenuButtonProps) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      {button({
        ref: anchor,
        "aria-haspopup": "menu",
        "aria-expanded": isOpen,
        onClick: () => setOpen(!isOpen),
      })}
      {isOpen && (
        <Popup {...popup} anchor={anchor} role="menu" aria-label={label} onClose={close}>
          {children(close)}
        </Popup>
      )}
    </>
  );
}
