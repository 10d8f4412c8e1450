import { useEffect } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";

/** Places where a letter is typed or chooses an entry, and everything behind a dialog. */
const TAKES_KEYS =
  'input, textarea, select, iframe, [contenteditable]:not([contenteditable="false"]), [role="menu"], [role="listbox"]';
const COVERING = '[aria-modal="true"], [role="menu"], [role="listbox"]';
/** Held down, these keep going; an archive key must not. */
const REPEATING = new Set(["j", "k", "ArrowDown", "ArrowUp"]);

/**
 * Single keys act on the mail; the arrows only while the focus is in the list, and all others beside a draft, as they may
 * be meant for that.
 */
export function useMailKeys(keys: Readonly<Record<string, () => void>>, isWriting: boolean): void {
  const latest = useLatest({ keys, isWriting });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { keys, isWriting } = latest.current;
      const action = Object.hasOwn(keys, event.key) && keys[event.key];
      if (!action || event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return;
      const target = event.target instanceof Element ? event.target : document.body;
      if (target.closest(TAKES_KEYS) || document.querySelector(COVERING)) return;
      if ((isWriting || event.key.startsWith("Arrow")) && !target.closest(".mail-list")) return;
      event.preventDefault();
      if (!event.repeat || REPEATING.has(event.key)) action();
    };
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [latest]);
}
