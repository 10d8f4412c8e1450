/*
 * Lets the user put together a filter from a property, a comparison and, where the comparison
 * needs one, a value. The unfinished filter lives in local state, while the finished ones belong
 * to the parent: adding and removing both hand it a new list, which it must pass back for the
 * change to show.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import {
  FILTER_OPERATORS,
  type FilterOperator,
  type ObjectFilter,
  type ObjectProperty,
  takesValue,
} from "../../../lib/manage/data.ts";

interface FilterBarProps {
  properties: readonly ObjectProperty[];
  filters: readonly ObjectFilter[];
  /**
   * Gets the complete new list, not the difference. Removal compares by object identity, so of two
   * filters with equal content just the clicked one goes, as long as they are separate objects.
   */
  onChange(filters: readonly ObjectFilter[]): void;
}

/**
 * Replaces the first underscore, so an id such as `a_b` reads “a b”.
 */
const nameOf = (op: string) => op.replace("_", " ");

export function FilterBar({ properties, filters, onChange }: FilterBarProps) {
  // Empty means that no property is chosen; the button is disabled then.
  const [prop, setProp] = useState("");
  const [op, setOp] = useState<FilterOperator>("eq");
  const [value, setValue] = useState("");
  const add = () => {
    if (!prop) return;
    // Text typed before switching to a comparison without a value is still in the state, so it is
    // left out here and not merely hidden.
    onChange([...filters, takesValue(op) ? { prop, op, value } : { prop, op }]);
    // Back to the starting state, so the next filter doesn't begin with parts of the last one.
    setProp("");
    setOp("eq");
    setValue("");
  };
  return (
    <form
      className="suite-bar"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and loading the page anew.
        event.preventDefault();
        add();
      }}
    >
      <Dropdown
        className="is-framed"
        label="Property to filter by"
        value={prop}
        groups={toOptions([["", "Filter…"], ...properties.map(({ name, label }) => [name, label] as const)])}
        onChange={setProp}
      />
      <Dropdown
        className="is-framed"
        label="Comparison"
        value={op}
        groups={toOptions(FILTER_OPERATORS.map((id) => [id, nameOf(id)]))}
        onChange={(id) => setOp(id as FilterOperator)}
      />
      {takesValue(op) && (
        <TextField
          aria-label="Value to compare with"
          value={value}
          onChange={({ target }) => setValue(target.value)}
        />
      )}
      <Button type="submit" disabled={!prop}>
        Add filter
      </Button>
      {filters.map((filter, index) => (
        <Button
          // biome-ignore lint/suspicious/noArrayIndexKey: two may be the same, and they hold no state
          key={index}
          variant="quiet"
          data-tip="Remove"
          onClick={() => onChange(filters.filter((other) => other !== filter))}
        >
          {[filter.prop, nameOf(filter.op), filter.value, "×"].filter(Boolean).join(" ")}
        </Button>
      ))}
    </form>
  );
}
