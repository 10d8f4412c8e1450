/**
 * Key hints are written in the signs of a Mac's keyboard ("⇧⌘B"); elsewhere they name the keys that do the
 * same there.
 */
const NAMES: Record<string, string> = {
  "⌃": "Ctrl",
  "⌘": "Ctrl",
  "⌥": "Alt",
  "⇧": "Shift",
  "↵": "Enter",
  "⏎": "Enter",
};
const ORDER = ["Ctrl", "Alt", "Shift"];

export const isMac = () => /^mac/i.test(globalThis.navigator?.platform ?? "");

/** One text for each key of a hint. */
export function keyCaps(keys: string, mac = isMac()): string[] {
  // "Tab" and "F11" are one key each.
  const caps = keys.match(/[A-Z][a-z]+|F\d+|./gu) ?? [];
  if (mac) return caps;
  const named = [...new Set(caps.map((key) => NAMES[key] ?? key))];
  return [...ORDER.filter((name) => named.includes(name)), ...named.filter((name) => !ORDER.includes(name))];
}

/** The hints within a sentence: "Search (⌘K)" becomes "Search (Ctrl+K)". */
export function withKeyNames(text: string, mac = isMac()): string {
  if (mac) return text;
  return text.replace(/[⌃⌘⌥⇧]+(?:Enter|(?!-\w)[^\s()])?|[↵⏎]/gu, (hint) => {
    const word = hint.endsWith("Enter") && hint.length > 5;
    return keyCaps(word ? `${hint.slice(0, -5)}↵` : hint, false).join("+");
  });
}

const SIGNS: Record<string, string> = {
  CommandOrControl: "⌘",
  Command: "⌘",
  Control: "⌃",
  Shift: "⇧",
  Alt: "⌥",
  Option: "⌥",
};

/** The shell's name of a shortcut, "CommandOrControl+Shift+Space", as people read it. */
export function formatAccelerator(accelerator: string, mac = isMac()): string {
  const keys = accelerator.split("+");
  return mac
    ? keys.map((key) => SIGNS[key] ?? key).join("")
    : keys.map((key) => (/Control$/.test(key) ? "Ctrl" : key)).join("+");
}
