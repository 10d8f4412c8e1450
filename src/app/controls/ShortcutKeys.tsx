import "./shortcutKeys.css";

/** One key cap for each character: "⇧⌘B" gives three. */
export function ShortcutKeys({ keys }: { keys: string }) {
  return (
    <span className="keys">
      {[...keys].map((key) => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  );
}
