/*
 * Draws the bar for searching a conversation, while the query, the options and the matches live in
 * the find object passed in. Typing, toggles and steps are handed to that object, and the counter
 * and states that it returns are shown. In the field, Enter and Shift+Enter step through the
 * matches; Escape goes to onEscape, whereas the close button calls find.close directly.
 */
import { useEffect, useRef } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import type { FindOptions } from "./findItems.ts";
import { findKeys } from "./findKeys.ts";
import type { ConversationFind } from "./useConversationFind.ts";
import { useFindFocus } from "./useFindFocus.ts";
import "./findBar.css";

/**
 * The first element is a key of FindOptions, so both the pressed state and the flip on a click
 * follow from this table.
 */
const TOGGLES: [option: keyof FindOptions, icon: IconName, label: string][] = [
  ["matchCase", "case-sensitive", "Match case"],
  ["wholeWord", "whole-word", "Match whole word"],
  ["useRegex", "regex", "Use regular expression"],
];

/** Searches the whole conversation, also what is folded away. */
export function ConversationFindBar({ find, onEscape }: { find: ConversationFind; onEscape(): void }) {
  const { query, options, counter, isEmpty, total, focusToken } = find;
  const field = useRef<HTMLInputElement>(null);
  // Its layout effect runs before the effect below, so it notes where the focus was before the
  // field takes it.
  const bar = useFindFocus();
  // Each press of the shortcut selects the text again.
  useEffect(() => {
    // A bar opened through show() alone still has token 0 and leaves the focus where it is. Each
    // open() raises the token, which runs this effect again even if the bar is open already.
    if (focusToken === 0) return;
    field.current?.focus();
    field.current?.select();
  }, [focusToken]);
  return (
    <search ref={bar} className="find-bar">
      <div className={`find-box ${isEmpty ? "is-empty" : ""}`}>
        <Icon name="search" size={14} />
        <input
          ref={field}
          value={query}
          placeholder="Find in conversation"
          aria-label="Find in conversation"
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => find.setQuery(event.target.value)}
          onKeyDown={findKeys({ onStep: find.step, onClose: onEscape })}
        />
        {TOGGLES.map(([option, icon, label]) => (
          <button
            key={option}
            type="button"
            className={`find-toggle ${options[option] ? "is-on" : ""}`}
            aria-label={label}
            aria-pressed={options[option]}
            data-tip={label}
            onClick={() => find.setOptions({ ...options, [option]: !options[option] })}
          >
            <Icon name={icon} size={14} />
          </button>
        ))}
      </div>
      <span className="find-counter" role="status">
        {counter}
      </span>
      <IconButton
        icon="arrow-up"
        size={14}
        label="Previous match (⇧Enter)"
        disabled={total === 0}
        onClick={() => find.step(-1)}
      />
      <IconButton
        icon="arrow-down"
        size={14}
        label="Next match (Enter)"
        disabled={total === 0}
        onClick={() => find.step(1)}
      />
      <IconButton icon="x" size={14} label="Close (Escape)" onClick={find.close} />
    </search>
  );
}
