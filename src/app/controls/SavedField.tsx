import { useEffect, useRef, useState } from "react";
import { TextField, type TextFieldProps } from "./TextField.tsx";

interface SavedFieldProps extends Omit<TextFieldProps, "value" | "onChange" | "onBlur" | "defaultValue"> {
  value: string;
  /** Runs when the user leaves a field that was changed, or presses Enter in it. */
  onSave(text: string): void;
}

/** A field without a button: what was typed counts when it is left. */
export function SavedField({ value, onSave, ...rest }: SavedFieldProps) {
  const [text, setText] = useState(value);
  /** What the user is changing; null while nothing is typed. */
  const before = useRef<string | null>(null);
  useEffect(() => {
    // What somebody else saves must not take the text from under the hands.
    if (before.current === null) setText(value);
  }, [value]);
  return (
    <TextField
      {...rest}
      value={text}
      onChange={({ target }) => {
        before.current ??= value;
        setText(target.value);
      }}
      onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
      onBlur={({ target }) => {
        const isChanged = text !== (before.current ?? value);
        before.current = null;
        if (!isChanged) setText(value);
        // Half a date or number reads as an empty field.
        else if (!target.validity.badInput) onSave(text);
      }}
    />
  );
}
