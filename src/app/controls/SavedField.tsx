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
   * Once an answer says true, the field shows what is stored then. After false it says that its text isn't, after a
   * text also why: a limit that only stands in its field would be believed.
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
  /** What couldn't be saved, and why. */
  const [refused, setRefused] = useState<{ text: string; why: string } | null>(null);
  /** What the user is changing; null while nothing is typed. */
  const before = useRef(leftBehind?.read ?? null);
  /** What is being saved; `value` doesn't say it yet. */
  const saving = useRef<string | null>(null);
  const latest = useLatest(value);
  const save = async (read: string) => {
    saving.current = text;
    const answer = await onSave(text, read);
    // It may have been changed and left once more meanwhile.
    if (saving.current !== text) return;
    saving.current = null;
    const why = answer === false ? "Press Enter to try again." : answer;
    setRefused(typeof why === "string" ? { text, why } : null);
    if (answer === true && before.current === null) setText(latest.current);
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
    else if (field.current?.validity.badInput)
      setRefused({ text, why: "Something is missing or wrong here." });
    else void save(read);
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
      error={refused?.text === text && text !== value ? `Not saved. ${refused.why}` : rest.error}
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
