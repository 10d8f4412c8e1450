import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from "react";
import { Icon } from "../icons/Icon.tsx";
import { Popup } from "../popup/Popup.tsx";
import { MenuRowText, type MenuRowTextProps } from "./MenuRows.tsx";

export interface FlyoutSubmenuProps extends MenuRowTextProps {
  /** The current choice, shown in the row. */
  value?: ReactNode;
  /** Pixels of the panel. Default: 230. */
  width?: number;
  children: ReactNode;
}

const CLOSE_DELAY_MS = 140;

/** A menu row with a panel beside it: opens under the pointer, on a press, and with the right arrow key. */
export function FlyoutSubmenu({ icon, label, hint, value, width = 230, children }: FlyoutSubmenuProps) {
  const [opened, setOpened] = useState<false | "pointer" | "keyboard">(false);
  const row = useRef<HTMLButtonElement>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const id = useId();
  const keepOpen = () => clearTimeout(closing.current);
  useEffect(() => () => clearTimeout(closing.current), []);

  const enter = () => {
    keepOpen();
    setOpened((last) => last || "pointer");
  };
  const leave = () => {
    keepOpen();
    closing.current = setTimeout(() => setOpened(false), CLOSE_DELAY_MS);
  };
  const onRowKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowRight" && event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    event.stopPropagation();
    setOpened("keyboard");
  };
  const onPanelKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowLeft") return;
    event.preventDefault();
    event.stopPropagation();
    setOpened(false);
  };

  return (
    // The panel is inside for these events, wherever it is drawn.
    <div onPointerEnter={enter} onPointerLeave={leave}>
      <button
        ref={row}
        id={id}
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={opened !== false}
        className={`menu-row ${opened ? "is-open" : ""}`}
        onKeyDown={onRowKey}
        onClick={enter}
      >
        <MenuRowText icon={icon} label={label} hint={hint} />
        {value && <span className="menu-row-value">{value}</span>}
        <Icon name="chevron-right" size={13} />
      </button>
      {opened && (
        <Popup
          // Opened by the pointer, it leaves the focus in the menu until a key asks for it.
          key={opened}
          anchor={row}
          placement={{ side: "right", shift: -5 }}
          onClose={() => setOpened(false)}
          takesFocus={opened === "keyboard"}
          role="menu"
          aria-labelledby={id}
          style={{ width }}
          onKeyDown={onPanelKey}
        >
          {children}
        </Popup>
      )}
    </div>
  );
}
