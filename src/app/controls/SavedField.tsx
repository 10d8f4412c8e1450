import { useEffect, useState } from "react";
import { TextField, type TextFieldProps } from "./TextField.tsx";

interface SavedFieldProps extends Omit<TextFieldProps, "value" | "onChange" | "onBlur" | "defaultValue"> {
  value: string;
  /** Runs when the user leaves a field that was changed, or presses Enter in it. */
  onSave(text: string): void;
}

/** A field without a button: what was typed counts when it is left. */
export function SavedField({ value, onSave, ...rest }: SavedFieldProps) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  return (
    <TextField
      {...rest}
      value={text}
      onChange={({ target }) => setText(target.value)}
      onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
      onBlur={({ target }) => {
        // Half a date or number reads as an empty field.
        if (text !== value && !target.validity.badInput) onSave(text);
      }}
    />
  );
}
