import { Dropdown, type DropdownProps } from "./Dropdown.tsx";
import { type Choice, toOptions } from "./options.ts";

interface ChoiceFieldProps extends Omit<DropdownProps, "groups" | "className"> {
  label: string;
  choices: readonly Choice[];
}

/** A dropdown in a form, with its label above as a text field has it. */
export const ChoiceField = ({ choices, ...rest }: ChoiceFieldProps) => (
  <div className="field">
    <span className="field-label">{rest.label}</span>
    <Dropdown {...rest} className="is-framed" groups={toOptions(choices)} />
  </div>
);
