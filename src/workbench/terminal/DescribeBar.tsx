/*
 * Turns a described task into a command and hands it to the parent, which decides what happens to
 * it. Enter runs generate through useAction, whose busy state disables the field meanwhile. After
 * an answer or a failure the bar closes itself.
 */
import { type KeyboardEvent, useState } from "react";
import { ShortcutKeys } from "../../app/controls/ShortcutKeys.tsx";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { useAction } from "../../app/useAction.ts";
import { describedCommand } from "./describedCommand.ts";

interface DescribeBarProps {
  /** The command is the user's to look at and to run. */
  onCommand(command: string): void;
  onFailure(message: string): void;
  onClose(): void;
}

/** Makes a command out of a sentence. */
export function DescribeBar({ onCommand, onFailure, onClose }: DescribeBarProps) {
  const [text, setText] = useState("");
  const { busy, run } = useAction();

  const generate = async () => {
    const description = text.trim();
    // Blank text returns before onClose, so the bar stays open.
    if (!description) return;
    try {
      const command = await describedCommand(description);
      // An empty answer calls neither onCommand nor onFailure; the bar just closes.
      if (command) onCommand(command);
    } catch {
      onFailure("Could not generate a command.");
    }
    // Comes after the callbacks, so the parent has the command or the message before the bar goes.
    onClose();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === "Enter") void run(generate);
    else if (event.key === "Escape") onClose();
  };
  return (
    <div className="term-describe">
      <ShortcutKeys keys="⌘K" />
      <input
        // biome-ignore lint/a11y/noAutofocus: the bar opens to be typed in
        autoFocus
        aria-label="What to run"
        placeholder="Describe what to run… (Enter to generate, Esc to cancel)"
        value={text}
        disabled={busy}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKey}
      />
      {busy && (
        <span className="term-note">
          <Spinner size={12} /> thinking…
        </span>
      )}
    </div>
  );
}
