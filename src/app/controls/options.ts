import type { DropdownGroup } from "./Dropdown.tsx";

export type Choice = readonly [value: string | number, label: string, isDisabled?: boolean];

/** Choices of a dropdown, from values and what they are called. */
export const toOptions = (choices: readonly Choice[]): DropdownGroup[] => [
  { options: choices.map(([value, label, disabled]) => ({ value: String(value), label, disabled })) },
];
