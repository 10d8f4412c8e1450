/*
 * Shows objects as a table with one column for each of the first few properties. A click anywhere
 * in a row reports its id through onOpen; the button in the first cell has no handler of its own,
 * as its click bubbles up to the row.
 */
import type { ListedObject, ObjectProperty } from "../../../lib/manage/data.ts";
import { formatPropValue } from "../client.ts";

interface ObjectTableProps {
  properties: readonly ObjectProperty[];
  objects: readonly ListedObject[];
  /**
   * The id of the open object, whose row is marked with aria-current; null marks none.
   */
  selected: string | null;
  onOpen(id: string): void;
}

/**
 * Later properties get no column here: of eight, the first six are shown.
 */
const MOST_COLUMNS = 6;

/** The whole row opens its object; by keyboard, its first value does. */
export function ObjectTable({ properties, objects, selected, onOpen }: ObjectTableProps) {
  // The first is kept apart because its cell holds the button that makes a row reachable by
  // keyboard.
  const [first, ...others] = properties.slice(0, MOST_COLUMNS);
  if (!first) return null;
  return (
    <div className="data-table">
      <table>
        <thead>
          <tr>
            {[first, ...others].map(({ name, label }) => (
              <th key={name}>{label}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {objects.map(({ id, props }) => (
            <tr key={id} aria-current={id === selected || undefined} onClick={() => onOpen(id)}>
              <td>
                <button type="button">{formatPropValue(props[first.name])}</button>
              </td>
              {others.map(({ name }) => (
                <td key={name}>{formatPropValue(props[name])}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
