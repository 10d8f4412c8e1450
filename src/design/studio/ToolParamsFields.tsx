/*
 * Turns a tool's id into descriptions of fields and draws a fitting control for each. The current
 * values are read from the caller's parameters by the key of the field, and a change hands back a
 * new object with that one key replaced. No values are kept here, so a control moves only when the
 * caller passes the new parameters in. The slider is exported for use outside this form as well.
 */
import { useId } from "react";
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import type { Choice } from "../../app/controls/options.ts";
import { TextField } from "../../app/controls/TextField.tsx";
import { capitalize } from "../../lib/format/capitalize.ts";
import "./toolParams.css";

interface ToolParamsFieldsProps {
  tool: string;
  /**
   * The values may be of any type, so each control converts what it finds to a number or a string
   * before showing it.
   */
  params: Record<string, unknown>;
  /** Takes the whole object. */
  onChange(params: Record<string, unknown>): void;
  voices: readonly string[];
  stylePresets: readonly string[];
  /** The longest music that the model makes. */
  maxSeconds?: number | null | undefined;
}

/**
 * `kind` tells which control is drawn and, for TypeScript, which other properties exist. `key` is
 * the name under which the value is stored in the parameters.
 */
type Field =
  | { kind: "range"; key: string; label: string; least: number; most: number; step: number }
  | {
      kind: "choice";
      key: string;
      label: string;
      /**
       * The text of an extra first choice that stands for no selection; without it the user has to
       * stay with one of the options.
       */
      none?: string;
      options: readonly string[];
      /**
       * The option shown while the parameters hold no value for this key.
       */
      otherwise?: string;
    }
  | { kind: "text"; key: string; label: string; placeholder: string };

const range = (key: string, label: string, least: number, most: number, step: number): Field => ({
  kind: "range",
  key,
  label,
  least,
  most,
  step,
});
/**
 * In seconds; the upper end of the slider when the model states no limit of its own.
 */
const LONGEST_MUSIC = 190;

/**
 * Takes all the props, since some fields depend on the voices, the style presets or the model's
 * limit. A tool without an entry gets an empty list, and then nothing is drawn.
 */
function fieldsOf({ tool, voices, stylePresets, maxSeconds }: ToolParamsFieldsProps): Field[] {
  // Built before the switch because several tools share it.
  const style: Field = {
    kind: "choice",
    key: "style_preset",
    label: "Style",
    none: "None",
    options: stylePresets,
  };
  switch (tool) {
    case "outpaint":
      return [
        range("left", "Left px", 0, 1024, 32),
        range("right", "Right px", 0, 1024, 32),
        range("up", "Top px", 0, 1024, 32),
        range("down", "Bottom px", 0, 1024, 32),
      ];
    case "upscale_creative":
      return [range("creativity", "Creativity", 0.1, 0.5, 0.05)];
    case "video":
      return [range("duration", "Seconds", 1, 15, 1)];
    case "music":
      // The steps count from 5, so a model limit of 47 lets the slider go up to 45. Null and
      // undefined both fall back to the constant.
      return [range("duration", "Seconds", 5, maxSeconds ?? LONGEST_MUSIC, 5)];
    case "sketch":
    case "structure":
      return [range("control_strength", "How closely to follow it", 0, 1, 0.05), style];
    case "style_guide":
      return [range("fidelity", "How closely to match", 0, 1, 0.05), style];
    case "style_transfer":
      return [range("style_strength", "Style strength", 0, 1, 0.05)];
    case "replace_background": {
      const options = ["left", "right", "above", "below"];
      return [{ kind: "choice", key: "light", label: "Light from", none: "Keep as is", options }];
    }
    case "voiceover": {
      // An empty list of voices still leaves one choice, the same one that is shown when nothing
      // has been chosen.
      const options = voices.length > 0 ? voices : ["alloy"];
      const placeholder = "e.g. warm, unhurried, British accent";
      return [
        { kind: "choice", key: "voice", label: "Voice", options, otherwise: "alloy" },
        { kind: "text", key: "style", label: "Delivery", placeholder },
      ];
    }
    case "search_replace":
    case "recolor":
      return [{ kind: "text", key: "search", label: "Find", placeholder: "e.g. the mug" }];
    default:
      return [];
  }
}

/** "digital-art" → "Digital art" */
const nameOf = (option: string) => capitalize(option).replaceAll("-", " ");

/** What a tool can be told beside the prompt. */
export function ToolParamsFields(props: ToolParamsFieldsProps) {
  const { params, onChange } = props;
  const fields = fieldsOf(props);
  if (fields.length === 0) return null;
  return (
    <div className="tool-params">
      {fields.map((field) => {
        const { key, label } = field;
        // Somebody else may have sent them.
        const value = typeof params[key] === "object" ? null : params[key];
        // Copies the parameters and leaves the caller's object untouched. With { left: 32, up: 64
        // }, moving "up" to 96 gives { left: 32, up: 96 }.
        const change = (next: unknown) => onChange({ ...params, [key]: next });
        switch (field.kind) {
          case "range":
            // An unset range shows its least value, but that isn't written to the parameters until
            // the user moves the slider. `??` lets a stored 0 count as a value.
            return <RangeField {...field} key={key} value={Number(value ?? field.least)} onChange={change} />;
          case "choice": {
            // Pairs of the value that is stored and the text that is shown, such as ["left",
            // "Left"].
            const choices: Choice[] = field.options.map((option) => [option, nameOf(option)]);
            return (
              <ChoiceField
                key={key}
                label={label}
                choices={field.none ? [["", field.none], ...choices] : choices}
                value={String(value ?? field.otherwise ?? "")}
                onChange={change}
              />
            );
          }
          // Only the text kind is left here, which is why TypeScript lets the placeholder be read.
          default:
            return (
              <TextField
                key={key}
                label={label}
                placeholder={field.placeholder}
                maxLength={1000}
                spellCheck
                value={String(value ?? "")}
                onChange={({ target }) => change(target.value)}
              />
            );
        }
      })}
    </div>
  );
}

interface RangeFieldProps {
  label: string;
  least: number;
  most: number;
  step: number;
  value: number;
  onChange(value: number): void;
}

/**
 * A labelled slider that shows its value beside the label and reports changes as numbers, so
 * callers needn't parse text.
 */
export function RangeField({ label, least, most, step, value, onChange }: RangeFieldProps) {
  // Several sliders can be on the page at once; an id of its own ties each label to the right
  // input.
  const id = useId();
  return (
    <div className="field">
      <label htmlFor={id}>
        {label}: {value}
      </label>
      <input
        id={id}
        type="range"
        className="range"
        min={least}
        max={most}
        step={step}
        value={value}
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
    </div>
  );
}
