import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { Icon, type IconName } from "../icons/Icon.tsx";
import { rememberFocus } from "../lostFocus.ts";
import { openLayer, useLatest } from "../popup/dismiss.ts";
import { IconButton } from "./Button.tsx";
import "./modal.css";

export interface ModalProps {
  title: string;
  /** What a screen reader calls it; default: the title. */
  name?: string;
  /** Before the title. */
  icon?: IconName;
  /** Close button, Escape and a press beside the dialog. */
  onClose(): void;
  children: ReactNode;
  /** Buttons at the bottom, the main one last. */
  footer?: ReactNode;
  /** Pixels, or as wide as the content; never wider than the window. Default: 460. */
  width?: number | "auto";
  className?: string;
  /** The dialog draws its own heading; the title stays its name. */
  plain?: boolean;
  /** Closed by Escape and its own buttons only: something is under way or must be decided. */
  held?: boolean;
  /** "alertdialog" for a question that interrupts. What is being typed as it comes up is no answer to it. */
  role?: "dialog" | "alertdialog";
}

/**
 * A dialog over the dimmed window. The focus goes to the element with `data-autofocus`, else to the first
 * field or the dialog itself, stays inside, and returns to where it was.
 */
export function Modal({
  title,
  name = title,
  icon,
  onClose,
  children,
  footer,
  width = 460,
  className = "",
  plain,
  held,
  role = "dialog",
}: ModalProps) {
  const dialog = useRef<HTMLDivElement>(null);
  useEscape(onClose);
  useFocusKept(dialog);
  const dialogRole = {
    role,
    "aria-modal": true,
    "aria-label": name,
  };
  const isTooEarly = useEarlyKeys(role === "alertdialog");
  const pressedOutside = useRef(false);
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard's way out is Escape
    <div
      className="modal-backdrop"
      // A text selection that begins inside and ends outside is no press beside the dialog.
      onPointerDown={(event) => {
        pressedOutside.current = event.target === event.currentTarget;
      }}
      onClick={({ target, currentTarget, detail }) => {
        // The second click of a double one is no answer to what the first has opened.
        if (!held && detail < 2 && pressedOutside.current && target === currentTarget) onClose();
      }}
      onKeyDownCapture={(event) => {
        if (isTooEarly(event)) event.preventDefault();
      }}
      onKeyDown={(event) => keepTabInside(event, dialog.current)}
    >
      <div ref={dialog} {...dialogRole} tabIndex={-1} className={`modal ${className}`} style={{ width }}>
        {!plain && (
          <header className="modal-head">
            {icon && <Icon name={icon} size={18} />}
            <h2>{title}</h2>
            {!held && <IconButton icon="x" label="Close" onClick={onClose} />}
          </header>
        )}
        <div className="modal-body">{children}</div>
        {footer && <footer className="modal-foot">{footer}</footer>}
      </div>
    </div>,
    document.body,
  );
}

/** Time in which a second press of a key still belongs to what was there before, and likewise each key of a text. */
const EARLY_MS = 600;

/** Whoever is typing goes on for a while before they see the question. */
function useEarlyKeys(isQuestion: boolean): (event: KeyboardEvent) => boolean {
  const lastAt = useRef(performance.now());
  return ({ key, repeat, timeStamp }) => {
    const isEarly = repeat || timeStamp - lastAt.current < EARLY_MS;
    // A letter answers nothing: whoever types one is still, or again, at their text.
    if (key.length === 1 && (isEarly || key !== " ")) lastAt.current = timeStamp;
    return isQuestion && isEarly && (key === "Enter" || key === " ");
  };
}

function useEscape(onClose: () => void): void {
  const latest = useLatest(onClose);
  useEffect(
    () =>
      openLayer({
        contains: () => true,
        close: (reason) => {
          if (reason === "escape") latest.current();
        },
      }),
    [latest],
  );
}

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), textarea:not(:disabled), select:not(:disabled), [tabindex]:not([tabindex="-1"])';

function useFocusKept(dialog: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const giveBack = rememberFocus();
    const element = dialog.current;
    if (!element?.contains(document.activeElement)) {
      const first =
        element?.querySelector<HTMLElement>("[data-autofocus]") ??
        element?.querySelector<HTMLElement>(".modal-body :is(input, textarea):not(:disabled)");
      (first ?? element)?.focus();
    }
    return giveBack;
  }, [dialog]);
}

function keepTabInside(event: KeyboardEvent, dialog: HTMLElement | null): void {
  if (event.key !== "Tab" || !dialog) return;
  const stops = [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) => stop.tabIndex >= 0 && stop.offsetParent,
  );
  const [first, last] = [stops[0], stops.at(-1)];
  const { activeElement } = document;
  const leaving = event.shiftKey
    ? activeElement === first || activeElement === dialog
    : activeElement === last;
  if (!leaving && dialog.contains(activeElement)) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}
