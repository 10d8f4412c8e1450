/** Choices of a dropdown, from values and what they are called. */
export const toOptions = (choices: readonly (readonly [value: string | number, label: string])[]) => [
  { options: choices.map(([value, label]) => ({ value: String(value), label })) },
];
