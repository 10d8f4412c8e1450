/*
 * Shows one object in a drawer: its properties, linked objects, actions and history. A single
 * query loads the object, and the parts below are drawn from it. Choosing an action opens its
 * form, whose submission runs through the query's `act`; a success closes the form and tells the
 * parent. Clicking a linked object passes its id up, and the parent decides what the drawer shows
 * next.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { SuiteDrawer } from "../../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import type { DataObject, ObjectType } from "../../../lib/manage/data.ts";
import { formatPropValue, getDataObject, runObjectAction } from "../client.ts";
import { ActionForm } from "./ActionForm.tsx";

interface ObjectDrawerProps {
  id: string;
  /**
   * Decides which properties are listed and in what order, so a property the object lacks still
   * has a row with a dash. If the object's type isn't among these, no properties are shown.
   */
  types: readonly ObjectType[];
  onOpen(id: string): void;
  onClose(): void;
  onChange(): void;
}

export function ObjectDrawer({ id, types, onOpen, onClose, onChange }: ObjectDrawerProps) {
  // The id is part of the query key, so following a link to another object makes a query of its
  // own.
  const { data: object, error, act } = useCloudQuery(["data-object", id], () => getDataObject(id));
  // Holds the id and not the action itself, so the form follows the object as last loaded.
  const [chosen, setChosen] = useState<string | null>(null);
  // Undefined when nothing is chosen or when the loaded object has no action with that id; either
  // way no form is drawn.
  const action = object?.actions.find((one) => one.id === chosen);
  // An object with an empty title goes by its key. While loading the name is empty, and the
  // drawer's label falls back to “Object”.
  const name = object ? object.title || object.key : "";
  // The answer goes back to `ActionForm`, which empties its drafts on true. On false the form
  // stays open with the text in it, and the error shows below.
  const run = async (actionId: string, input: { value?: string; note: string }) => {
    if (!(await act(() => runObjectAction(id, actionId, input)))) return false;
    setChosen(null);
    onChange();
    return true;
  };
  return (
    <SuiteDrawer title={name} label={name || "Object"} onClose={onClose}>
      {!object && !error && <p className="suite-hint">Loading…</p>}
      {object && (
        <>
          <p className="suite-hint selectable">{object.key}</p>
          <dl className="data-props selectable">
            {types
              .find((type) => type.id === object.type_id)
              ?.properties.map(({ name }) => (
                <div key={name}>
                  <dt>{name}</dt>
                  <dd>{formatPropValue(object.props[name])}</dd>
                </div>
              ))}
          </dl>
          <Links links={object.links} onOpen={onOpen} />
        </>
      )}
      {object && object.actions.length > 0 && (
        <section>
          <h3>Actions</h3>
          <div className="suite-bar">
            {object.actions.map((one) => (
              <Button
                key={one.id}
                disabled={!one.allowed}
                aria-pressed={one.id === chosen}
                data-tip={tipOf(one)}
                onClick={() => setChosen(one.id)}
              >
                {one.name}
              </Button>
            ))}
          </div>
        </section>
      )}
      {action && (
        <ActionForm key={action.id} objectId={id} action={action} onRun={(input) => run(action.id, input)} />
      )}
      <SuiteError text={error} />
      {object && object.history.length > 0 && <History object={object} />}
    </SuiteDrawer>
  );
}

/**
 * A missing role is told before the need for approval, since the button is disabled then and
 * approval wouldn't help. Undefined means that there is no tip.
 */
function tipOf({ allowed, min_role, requires_approval }: DataObject["actions"][number]) {
  if (!allowed) return `Needs the ${min_role} role`;
  return requires_approval ? "Needs a manager's approval" : undefined;
}

/**
 * One link type can run both ways, so the React key joins its id with the direction. An incoming
 * link named “owns” is headed “owns (linked here)”. When `has_more` is set, the count in the hint
 * is that of the objects listed, not of those that exist.
 */
const Links = ({ links, onOpen }: Pick<DataObject, "links"> & { onOpen(id: string): void }) =>
  links.map(({ link_type_id, direction, name, objects, has_more }) => (
    <section key={link_type_id + direction}>
      <h3>{direction === "out" ? name : `${name} (linked here)`}</h3>
      {objects.length === 0 && <p className="suite-hint"> none</p>}
      {objects.map(({ id, key, title }) => (
        <button key={id} type="button" className="data-link" onClick={() => onOpen(id)}>
          {title || key}
        </button>
      ))}
      {has_more && <p className="suite-hint">These are the first {objects.length}; there are more.</p>}
    </section>
  ));

/**
 * Names are looked up among the object's present actions, so a run whose action isn't there reads
 * “action”. A run of “Close” with status “done”, key “A-1” and a new value of true ends in “Close:
 * done (A-1) → Yes”. A new value of null is still shown, as a dash; just undefined leaves the
 * arrow out.
 */
const History = ({ object: { actions, history } }: { object: DataObject }) => (
  <section>
    <h3>History</h3>
    <ul className="suite-activity selectable">
      {history.map(({ id, action_id, status, result, created_at }) => (
        <li key={id}>
          {formatDateTime(created_at)} — {actions.find((one) => one.id === action_id)?.name ?? "action"}:{" "}
          {status}
          {result?.key && ` (${result.key})`}
          {result?.new !== undefined && ` → ${formatPropValue(result.new)}`}
        </li>
      ))}
    </ul>
  </section>
);
