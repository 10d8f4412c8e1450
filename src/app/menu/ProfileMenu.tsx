/*
 * Draws the avatar button and, while its own open state is true, a popup hung on that button. The
 * popup repeats the account's name and second line, then lists the entries whose handlers the
 * caller passed, and ends with signing out. Each entry's handler goes through one wrapper that
 * asks for the menu to close before the handler runs.
 */
import { useRef, useState } from "react";
import { initialsFor } from "../../lib/format/person.ts";
import { Popup } from "../popup/Popup.tsx";
import { MenuItem, MenuLine } from "./MenuRows.tsx";
import "./profileMenu.css";

export interface ProfileMenuProps {
  /**
   * May be missing, empty or blank; the email address then stands in for it.
   */
  name?: string;
  email?: string;
  /** An entry shows only when there is something to open. */
  onSettings?(): void;
  onLanguageModels?(): void;
  onFeedback?(): void;
  onSignOut(): void;
  align?: "left" | "right";
  /** Stands beside the avatar, and opens the menu as well. */
  label?: string;
}

/** Room that the menu wants below the avatar; nearer to the window's bottom it opens upwards. */
const ROOM_BELOW = 240;

/** The account behind its avatar. */
export function ProfileMenu(props: ProfileMenuProps) {
  const { name, email, align = "right" } = props;
  const [open, setOpen] = useState(false);
  const avatar = useRef<HTMLButtonElement>(null);
  // Uses || rather than ??, because an empty string has to fall through too. A name of two blanks
  // trims to "" and gives way to the part of the email before the "@"; with no email either, it
  // reads "Account".
  const shownName = name?.trim() || email?.split("@")[0] || "Account";
  const secondLine = email || "Not signed in";
  const initials = initialsFor(shownName, secondLine);
  // Wraps a handler for a menu row. The close is asked for first, so the menu goes away even if
  // the handler throws.
  const item = (run: () => void) => () => {
    setOpen(false);
    run();
  };
  return (
    <>
      <button
        ref={avatar}
        type="button"
        className={`pm-open ${open ? "is-open" : ""}`}
        aria-label={`Account menu: ${shownName}`}
        aria-haspopup="menu"
        aria-expanded={open}
        data-tip={`${shownName} · ${secondLine}`}
        onClick={() => setOpen(!open)}
      >
        <span className="pm-avatar" data-initials={initials} />
        {props.label && <span className="pm-label">{props.label}</span>}
      </button>
      {open && (
        <Popup
          anchor={avatar}
          placement={{ align: align === "left" ? "start" : "end", gap: 8, minRoom: ROOM_BELOW }}
          onClose={() => setOpen(false)}
          role="menu"
          aria-label="Account"
          className="pm-menu"
        >
          <div className="pm-head">
            <span className="pm-avatar is-large" aria-hidden="true">
              {initials}
            </span>
            <div>
              <strong>{shownName}</strong>
              <span>{secondLine}</span>
            </div>
          </div>
          <MenuLine />
          {props.onSettings && <MenuItem icon="settings" label="Settings" onClick={item(props.onSettings)} />}
          {props.onLanguageModels && (
            <MenuItem icon="sparkles" label="Language Models" onClick={item(props.onLanguageModels)} />
          )}
          {props.onFeedback && (
            <MenuItem icon="external-link" label="Send Feedback" onClick={item(props.onFeedback)} />
          )}
          {(props.onSettings || props.onLanguageModels || props.onFeedback) && <MenuLine />}
          <MenuItem icon="log-out" label="Sign out" danger onClick={item(props.onSignOut)} />
        </Popup>
      )}
    </>
  );
}
