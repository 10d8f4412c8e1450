/*
 * Shows the object types, sources and actions of the setup, with a form to add to each. The forms
 * and source rows don't handle results themselves: they hand their work to change, which runs it
 * through act, shows a returned text as the notice and reports success. The caller then clears its
 * fields or offers an undo, depending on that answer.
 */
import { useState } from "react";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { ObjectType } from "../../../lib/manage/data.ts";
import { listDataSources } from "../client.ts";
import { NewActionForm } from "./NewActionForm.tsx";
import { NewSourceForm } from "./NewSourceForm.tsx";
import { NewTypeForm } from "./NewTypeForm.tsx";
import type { Change } from "./SetupForm.tsx";
import { SourceRow } from "./SourceRow.tsx";

interface DataSetupViewProps {
  types: readonly ObjectType[];
  /**
   * Called after a change has been tried, so that the owner of types can refresh them.
   */
  onChange(): void;
}

export function DataSetupView({ types, onChange }: DataSetupViewProps) {
  // One error serves both the loading of sources and the changes run through act.
  const { data: sources, error, act } = useCloudQuery(["data-sources"], listDataSources);
  const [notice, setNotice] = useState("");
  const change: Change = async (work) => {
    // Cleared first, so that the message of an earlier change doesn't stand beside the outcome of
    // this one.
    setNotice("");
    const isDone = await act(async () => {
      const result = await work();
      // Work may end with anything, but only a text is shown. "Action created." becomes the
      // notice, whereas the result of a new source is ignored.
      if (typeof result === "string") setNotice(result);
    });
    // Runs after a failure too, since isDone is only passed back and not checked here.
    onChange();
    return isDone;
  };
  return (
    <div className="data-setup">
      <SuiteError text={error} />
      {notice && (
        <p className="selectable" role="status">
          {notice}
        </p>
      )}
      <section>
        <h3>Object types</h3>
        <ul className="suite-rows selectable">
          {types.map(({ id, name, properties, key_property }) => (
            <li key={id}>
              {name} · {properties.map((one) => `${one.name}:${one.type}`).join(", ")} · key {key_property}
            </li>
          ))}
        </ul>
        <NewTypeForm change={change} />
        <p className="suite-hint">
          A property named after another type, such as customer or customer_id, links to its object with that
          key.
        </p>
      </section>
      <section>
        <h3>Sources</h3>
        <ul className="suite-rows">
          {sources?.map((source) => (
            <SourceRow
              key={source.id}
              source={source}
              type={types.find(({ id }) => id === source.type_id)}
              change={change}
            />
          ))}
        </ul>
        <NewSourceForm types={types} change={change} />
      </section>
      <section>
        <h3>Actions</h3>
        <NewActionForm types={types} change={change} />
        <p className="suite-hint">
          Actions that file IT issues or hand records to a RUN agent can be created through the API.
        </p>
      </section>
    </div>
  );
}
