/**
 * A key that leads to a field is followed by text at once, but the field takes a moment to come. What is typed meanwhile
 * is meant for it, not for what still has the keys.
 */
interface TypeAhead {
  /** Aborted when nothing is kept any more. */
  signal: AbortSignal;
  end(): void;
  /** For the field that has come, and has the focus. */
  giveTo(field: unknown): void;
}

const MODIFIERS = ["Control", "Meta", "Alt", "AltGraph"];

export function typeAhead(): TypeAhead {
  const waiting = new AbortController();
  const { signal } = waiting;
  const end = () => waiting.abort();
  let text = "";
  const take = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const keepKey = (event: KeyboardEvent) => {
    const { key } = event;
    if (event.ctrlKey || event.metaKey || event.altKey) {
      if (key === "a" && !event.altKey) text = "";
      // The browser pastes by itself, unless Vim's keys hear of it.
      else if (key === "v") return event.stopImmediatePropagation();
      // The next command leads elsewhere.
      else return event.repeat || MODIFIERS.includes(key) ? undefined : end();
    } else if (key === "Backspace") text = text.slice(0, -1);
    else if (key === "Enter") text += "\n";
    else if ([...key].length === 1) text += key;
    else return;
    take(event);
  };
  const keepPaste = (event: ClipboardEvent) => {
    text += event.clipboardData?.getData("text/plain") ?? "";
    take(event);
  };
  window.addEventListener("keydown", keepKey, { capture: true, signal });
  window.addEventListener("paste", keepPaste, { capture: true, signal });
  return {
    signal,
    end,
    giveTo(field) {
      end();
      // Enter would confirm what nobody has seen yet.
      const own = field instanceof HTMLInputElement ? text.replaceAll("\n", "") : text;
      const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
      if (own && isField) document.execCommand("insertText", false, own);
    },
  };
}
