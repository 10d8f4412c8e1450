import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import type { ObjectType } from "../../../lib/manage/data.ts";

interface TypeChoiceProps {
  label: string;
  types: readonly ObjectType[];
  chosen: ObjectType | undefined;
  onChoose(id: string): void;
}

export const TypeChoice = ({ label, types, chosen, onChoose }: TypeChoiceProps) => (
  <Dropdown
    className="is-framed"
    label={label}
    value={chosen?.id ?? ""}
    placeholder="No types yet"
    disabled={!chosen}
    groups={toOptions(types.map(({ id, name }) => [id, name]))}
    onChange={onChoose}
  />
);
