/** Key combinations as menus and shortcuts name them: "CmdOrCtrl+Alt+O". */
import type { KeyInput } from "./types.ts";

export type Accelerator = KeyInput;

type Modifier = Exclude<keyof KeyInput, "key">;

/**
 * "CmdOrCtrl+N" therefore needs Meta on macOS and Control elsewhere.
 */
const commandKey = (platform: NodeJS.Platform): Modifier => (platform === "darwin" ? "meta" : "control");

function modifierOf(word: string, platform: NodeJS.Platform): Modifier | null {
  switch (word.toLowerCase()) {
    case "cmdorctrl":
    case "commandorcontrol":
      return commandKey(platform);
    case "ctrl":
    case "control":
      return "control";
    case "cmd":
    case "command":
      return "meta";
    case "alt":
    case "option":
      return "alt";
    case "shift":
      return "shift";
    default:
      return null;
  }
}

/**
 * Words that aren't modifiers become the key, and the last one wins. The split needs a character
 * after the plus sign, so "CommandOrControl++" gives "CommandOrControl" and "+".
 */
export function parseAccelerator(text: string, platform = process.platform): Accelerator {
  const result: Accelerator = { key: "", control: false, meta: false, alt: false, shift: false };
  // The key itself may be a plus sign: "Ctrl++".
  for (const word of text.split(/\+(?=.)/)) {
    const modifier = modifierOf(word, platform);
    if (modifier) result[modifier] = true;
    else result.key = word.toLowerCase() === "space" ? " " : word;
  }
  return result;
}

/**
 * All four modifiers must agree, so an extra one prevents the match. The key is compared without
 * regard to case, because holding Shift turns "n" into "N".
 */
export function matchesAccelerator(accelerator: Accelerator, pressed: KeyInput): boolean {
  const { key, control, meta, alt, shift } = accelerator;
  if (control !== pressed.control || meta !== pressed.meta || alt !== pressed.alt) return false;
  return shift === pressed.shift && pressed.key.toLowerCase() === key.toLowerCase();
}

/** As the system's menus write it. */
export function acceleratorLabel(accelerator: Accelerator, platform = process.platform): string {
  // Raises only a single small letter: "n" becomes "N", while "F11" and "`" stay as they are.
  const key =
    accelerator.key === " " ? "Space" : accelerator.key.replace(/^[a-z]$/, (key) => key.toUpperCase());
  // This order decides the label, whatever order the text had: "Shift+CmdOrCtrl+N" reads
  // "Ctrl+Shift+N" on Linux.
  const names: [Modifier, string, string][] = [
    ["control", "Ctrl", "⌃"],
    ["alt", "Alt", "⌥"],
    ["shift", "Shift", "⇧"],
    ["meta", "Win", "⌘"],
  ];
  const held = names.filter(([modifier]) => accelerator[modifier]);
  if (platform === "darwin") return held.map(([, , sign]) => sign).join("") + key;
  return [...held.map(([, name]) => name), key].join("+");
}
