/*
 * A choice among object types by id, shared by the forms for sources and actions; it holds no
 * state and reports a pick through onChoose.
 */
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import type { ObjectType } from "../../../lib/manage/data.ts";

interface TypeChoiceProps {
  label: string;
  types: readonly ObjectType[];
  /**
   * Undefined disables the field and leaves its placeholder to show.
   */
  chosen: ObjectType | undefined;
  onChoose(id: string): void;
}

export const TypeChoice = ({ label, types, chosen, onChoose }: TypeChoiceProps) => (
  <ChoiceField
    label={label}
    value={chosen?.id ?? ""}
    placeholder="No types yet"
    disabled={!chosen}
    choices={types.map(({ id, name }) => [id, name])}
    onChange={onChoose}
  />
);
