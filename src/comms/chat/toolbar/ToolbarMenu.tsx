/*
 * Draws a quiet toolbar button that opens a menu aligned to its end. The entries come from the
 * caller's function, which is handed `close` so that an entry can shut the menu.
 */
import type { ReactNode } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import type { IconName } from "../../../app/icons/Icon.tsx";
import { MenuButton } from "../../../app/menu/MenuButton.tsx";

interface Props {
  icon: IconName;
  label: string;
  /** Shown behind the label when there are any. */
  count?: number;
  children(close: () => void): ReactNode;
}

export function ToolbarMenu({ icon, label, count = 0, children }: Props) {
  // A count of 3 gives "Label (3)"; 0 is falsy, so the label stands alone.
  const text = count ? `${label} (${count})` : label;
  return (
    <MenuButton
      label={label}
      placement={{ align: "end" }}
      className="chat-menu"
      button={(props) => (
        <Button {...props} variant="quiet" icon={icon} aria-label={text} data-tip={text}>
          <span className="chat-tool-label">{text}</span>
        </Button>
      )}
    >
      {children}
    </MenuButton>
  );
}
