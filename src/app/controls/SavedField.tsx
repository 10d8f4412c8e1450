import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { useLatest } from "../popup/dismiss.ts";
import { TextField, type TextFieldProps } from "./TextField.tsx";

interface SavedFieldProps
  extends Omit<TextFieldProps, "value" | "onChange" | "onBlur" | "defaultValue" | "ref"> {
  /** Names what is changed here by an id that stays: "amount of deal_5f0". */
  of: string;
  value: string;
  /**
   * Runs when the user leaves a field that was changed, or presses Enter in it. `read`: what it said when they began.
   * Once an answer says true, the field shows what is stored then; after false it says that its text isn't.
   */
  onSave(text: string, read: string): unknown;
}

interface Typed {
  text: string;
  read: string;
}

/**
 * A field without a button: what was typed counts when it is left, also with its page. What a reload or a crash takes
 * from under the cursor counts when the field is shown again.
 */
export function SavedField({ of, value, onSave, ...rest }: SavedFieldProps) {
  const [leftBehind] = useState(() => getDraft<Typed>(of));
  const [text, setText] = useState(leftBehind?.text ?? value);
  /** What couldn't be saved. */
  const [refused, setRefused] = useState<string | null>(null);
  /** What the user is changing; null while nothing is typed. */
  const before = useRef(leftBehind?.read ?? null);
  /** What is being saved; `value` doesn't say it yet. */
  const saving = useRef<string | null>(null);
  const latest = useLatest(value);
  const save = async (read: string) => {
    saving.current = text;
    const isDone = await onSave(text, read);
    // It may have been changed and left once more meanwhile.
    if (saving.current !== text) return;
    saving.current = null;
    setRefused(isDone === false ? text : null);
    if (isDone === true && before.current === null) setText(latest.current);
  };
  useEffect(() => {
    // What somebody else saves must not take the text from under the hands.
    if (before.current === null && saving.current === null) setText(value);
  }, [value]);
  const field = useRef<HTMLInputElement>(null);
  const leave = () => {
    const read = before.current ?? saving.current ?? value;
    before.current = null;
    setDraft(of, undefined);
    if (text === read) setText(saving.current ?? value);
    // Half a date or number reads as an empty field.
    else if (!field.current?.validity.badInput) void save(read);
  };
  const leaveNow = useLatest(leave);
  useEffect(() => {
    if (before.current !== null) leaveNow.current();
  }, [leaveNow]);
  useLayoutEffect(
    // A field that goes away with its page, as by a key, isn't told that it is left.
    () => () => {
      if (before.current !== null) leaveNow.current();
    },
    [leaveNow],
  );
  return (
    <TextField
      {...rest}
      ref={field}
      value={text}
      error={refused === text && text !== value ? "Not saved. Press Enter to try again." : rest.error}
      onChange={({ target }) => {
        before.current ??= saving.current ?? value;
        setDraft(of, { text: target.value, read: before.current } satisfies Typed);
        setText(target.value);
      }}
      onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
      onBlur={leave}
    />
  );
}
