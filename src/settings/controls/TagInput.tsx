/*
 * Edits a list of tags that the caller owns; only the text being typed lives here. Each change
 * goes out through onChange as a new array, and the tags shown change once the caller passes that
 * array back in.
 */
import { type KeyboardEvent, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import "./controls.css";

interface TagInputProps {
  label: string;
  tags: readonly string[];
  onChange(tags: string[]): void;
  placeholder: string;
}

/** A list of short texts: Enter, a comma or leaving the field adds one, Backspace takes the last away. */
export function TagInput({ label, tags, onChange, placeholder }: TagInputProps) {
  const [text, setText] = useState("");
  const add = () => {
    const tag = text.trim();
    // Blank text and duplicates are dropped without a call. Uniqueness matters, as each tag is its
    // own React key and removing one filters by its text.
    if (tag && !tags.includes(tag)) onChange([...tags, tag]);
    setText("");
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === "Enter" || event.key === ",") {
      // Keeps the comma out of the field and stops Enter from submitting a surrounding form.
      event.preventDefault();
      add();
    } else if (event.key === "Backspace" && text === "") onChange(tags.slice(0, -1));
  };
  return (
    <div className="set-tags field-box">
      {tags.map((tag) => (
        <span key={tag} className="set-tag">
          {tag}
          <button
            type="button"
            aria-label={`Remove ${tag}`}
            onClick={() => onChange(tags.filter((other) => other !== tag))}
          >
            <Icon name="x" size={12} />
          </button>
        </span>
      ))}
      <input
        aria-label={label}
        value={text}
        placeholder={tags.length === 0 ? placeholder : undefined}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKey}
        onBlur={add}
      />
    </div>
  );
}
