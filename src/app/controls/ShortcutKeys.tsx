import { keyCaps } from "../../lib/keyNames.ts";
import "./shortcutKeys.css";

/** One key cap for each key of a hint such as "⇧⌘B". */
export function ShortcutKeys({ keys }: { keys: string }) {
  return (
    <span className="keys">
      {keyCaps(keys).map((key) => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  );
}
