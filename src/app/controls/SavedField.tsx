import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { getDraft, setDraft } from "../../services/drafts.ts";
import { isFocusLost } from "../lostFocus.ts";
import { showError } from "../notices/notices.ts";
import { useLatest } from "../popup/dismiss.ts";
import { NumberField, type NumberFieldProps } from "./NumberField.tsx";
import { TextField, type TextFieldProps } from "./TextField.tsx";

type OwnProps = "type" | "value" | "onChange" | "onBlur" | "onKeyDown" | "defaultValue" | "ref";

interface SavedFieldProps extends Omit<NumberFieldProps, OwnProps> {
  type?: TextFieldProps["type"] | "number";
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
export function SavedField({ of, type, value, onSave, ...rest }: SavedFieldProps) {
  const [leftBehind] = useState(() => getDraft<Typed>(of));
  const [text, setText] = useState(leftBehind?.text ?? value);
  /** What couldn't be saved, and why. */
  const [refused, setRefused] = useState<{ text: string; why: string } | null>(null);
  /** What the user is changing; null while nothing is typed. */
  const before = useRef(leftBehind?.read ?? null);
  /** What is being saved; `value` doesn't say it yet. */
  const saving = useRef<string | null>(null);
  /** What to say when the field goes away before its user can have read it. */
  const unsaid = useRef<string | null>(null);
  const isGone = useRef(false);
  const latest = useLatest(value);
  const refuse = (why: string) => {
    const name = rest["aria-label"] ?? (typeof rest.label === "string" ? rest.label : "Your change");
    unsaid.current = `${name}: not saved. ${why}`;
    if (isGone.current) showError(unsaid.current);
    else setRefused({ text, why });
  };
  /** While Enter is what leaves the field: it has to work once more when that fails. */
  const isEntered = useRef(false);
  const save = async (read: string) => {
    const byEnter = isEntered.current;
    saving.current = text;
    const answer = await onSave(text, read);
    // The field may have been changed and left once more meanwhile.
    if (saving.current !== text) return;
    saving.current = null;
    if (typeof answer === "string") refuse(answer);
    else {
      // The page has said why.
      const isMissing = answer === false && latest.current !== text;
      setRefused(isMissing ? { text, why: "Press Enter to try again." } : null);
      if (isMissing && byEnter && isFocusLost()) field.current?.focus();
    }
    if (answer === true && before.current === null) setText(latest.current);
  };
  useEffect(() => {
    // What somebody else saves must not take the text from under the hands.
    if (before.current === null && saving.current === null) setText(value);
    setRefused((now) => (now?.text === value ? null : now));
  }, [value]);
  const field = useRef<HTMLInputElement>(null);
  const leave = () => {
    const read = before.current ?? saving.current ?? value;
    before.current = null;
    unsaid.current = null;
    setDraft(of, undefined);
    // Half a date reads as an empty field.
    if (field.current?.validity.badInput) refuse("Something is missing or wrong here.");
    else if (field.current?.validity.customError) refuse(field.current.validationMessage);
    else if (text !== read) void save(read);
    else {
      setText(saving.current ?? value);
      setRefused(null);
    }
  };
  const leaveNow = useLatest(leave);
  useEffect(() => {
    if (before.current !== null) leaveNow.current();
  }, [leaveNow]);
  useLayoutEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
      // A field that goes away with its page, as by a key, isn't told that it is left.
      if (before.current !== null) leaveNow.current();
      else if (unsaid.current) showError(unsaid.current);
    };
  }, [leaveNow]);

  const write = (next: string) => {
    before.current ??= saving.current ?? value;
    setDraft(of, { text: next, read: before.current } satisfies Typed);
    setText(next);
  };
  const shared = {
    ...rest,
    ref: field,
    value: text,
    error: refused?.text === text ? `Not saved. ${refused.why}` : rest.error,
    onKeyDown: ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
      if (key !== "Enter") return;
      isEntered.current = true;
      currentTarget.blur();
      isEntered.current = false;
    },
    onBlur: leave,
  };
  return type === "number" ? (
    <NumberField {...shared} onChange={write} />
  ) : (
    <TextField {...shared} type={type} onChange={({ target }) => write(target.value)} />
  );
}
