import { type ReactNode, useRef, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import type { IconName } from "../../../app/icons/Icon.tsx";
import { Popup } from "../../../app/popup/Popup.tsx";

interface Props {
  icon: IconName;
  label: string;
  /** Shown behind the label when there are any. */
  count?: number;
  children(close: () => void): ReactNode;
}

export function ToolbarMenu({ icon, label, count = 0, children }: Props) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => setOpen(false);
  const text = count ? `${label} (${count})` : label;
  return (
    <>
      <Button
        ref={button}
        variant="quiet"
        icon={icon}
        aria-label={text}
        aria-haspopup="menu"
        aria-expanded={open}
        data-tip={text}
        onClick={() => setOpen(!open)}
      >
        <span className="chat-tool-label">{text}</span>
      </Button>
      {open && (
        <Popup
          anchor={button}
          placement={{ align: "end" }}
          role="menu"
          aria-label={label}
          className="chat-menu"
          onClose={close}
        >
          {children(close)}
        </Popup>
      )}
    </>
  );
}
