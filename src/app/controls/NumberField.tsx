import { type KeyboardEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import { askWhichNumber, readNumber } from "../../lib/format/readNumber.ts";
import { TextField, type TextFieldProps } from "./TextField.tsx";

interface Limits {
  min?: number;
  max?: number;
  /** What an arrow key changes. With a whole one, only whole numbers count. */
  step?: number | "any";
}

export interface NumberFieldProps
  extends Limits,
    Omit<TextFieldProps, "type" | "value" | "defaultValue" | "onChange" | "min" | "max" | "step"> {
  /** The text that `onChange` gave last. */
  value: string;
  /** Gets the number in digits with a point, or "" for what is none. */
  onChange(value: string): void;
}

const read = (typed: string, { step = 1 }: Limits) => readNumber(typed, step === "any" || step < 0.01);
const inDigits = (typed: string, limits: Limits): string => String(read(typed, limits) ?? "");

function problemOf(typed: string, limits: Limits): string {
  const { min, max, step = 1 } = limits;
  if (!typed.trim()) return "";
  const number = read(typed, limits);
  if (number === undefined) return askWhichNumber(typed) ?? "Enter a number.";
  if (min !== undefined && number < min) return `Enter at least ${min}.`;
  if (max !== undefined && number > max) return `Enter at most ${max}.`;
  return Number.isInteger(step) && !Number.isInteger(number) ? "Enter a whole number." : "";
}

/** Reads "70,50" too. The browser's own field drops the comma without a word, which makes it a hundred times as much. */
export function NumberField({ value, onChange, min, max, step, ref, ...rest }: NumberFieldProps) {
  /** What the user has written, as long as it is what `value` says. */
  const [typed, setTyped] = useState("");
  const [isLeft, setLeft] = useState(true);
  const limits = { min, max, step };
  const text = inDigits(typed, limits) === value ? typed : value;
  const problem = problemOf(text, limits);
  const input = useRef<HTMLInputElement>(null);
  useImperativeHandle(ref, () => input.current as HTMLInputElement);
  // Keeps a form from being sent.
  useLayoutEffect(() => input.current?.setCustomValidity(problem), [problem]);

  const write = (next: string) => {
    setTyped(next);
    setLeft(false);
    onChange(inDigits(next, limits));
  };
  const stepBy = (event: KeyboardEvent, by: number) => {
    event.preventDefault();
    const size = typeof step === "number" ? step : 1;
    const next = Number(((read(text, limits) ?? 0) + by * size).toFixed(6));
    write(String(Math.min(max ?? next, Math.max(min ?? next, next))));
  };
  return (
    <TextField
      inputMode="decimal"
      {...rest}
      ref={input}
      role="spinbutton"
      aria-valuenow={read(text, limits)}
      aria-valuemin={min}
      aria-valuemax={max}
      value={text}
      error={rest.error || (isLeft && problem)}
      onChange={({ target }) => write(target.value)}
      onKeyDown={(event) => {
        if (event.key === "ArrowUp") stepBy(event, 1);
        if (event.key === "ArrowDown") stepBy(event, -1);
        rest.onKeyDown?.(event);
      }}
      onBlur={(event) => {
        if (!problem) setTyped(value);
        setLeft(true);
        rest.onBlur?.(event);
      }}
    />
  );
}

interface LiveNumberFieldProps extends Omit<NumberFieldProps, "value" | "onChange" | "onBlur"> {
  value: number;
  onChange(value: number): void;
}

/** Takes over every usable number while it is typed; leaving the field shows the one that counts. */
export function LiveNumberField({ value, onChange, ...rest }: LiveNumberFieldProps) {
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <NumberField
      {...rest}
      value={draft ?? String(value)}
      onChange={(text) => {
        setDraft(text);
        if (text && !problemOf(text, rest)) onChange(Number(text));
      }}
      onBlur={() => setDraft(null)}
    />
  );
}
