/*
 * Lets someone browse the objects of one type, with search, filters, sorting and a drawer for the
 * object that is open. The type and the opened object come from usePlace, the rest is local state,
 * and together they form one query whose answer feeds the count and the table. An answer from
 * AskBar and a pick in the type dropdown both go through show, which replaces type, filters and
 * sort together. Changes made in the drawer reload the list and are passed on to the parent, whose
 * types carry the totals in the dropdown.
 */
import { useState } from "react";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { usePlace } from "../../../app/usePlace.ts";
import type { ObjectFilter, ObjectType } from "../../../lib/manage/data.ts";
import { dataObjectPlace, dataTypePlace } from "../../places.ts";
import { listDataObjects } from "../client.ts";
import { AskBar } from "./AskBar.tsx";
import { FilterBar } from "./FilterBar.tsx";
import { ObjectDrawer } from "./ObjectDrawer.tsx";
import { ObjectTable } from "./ObjectTable.tsx";

interface ObjectExplorerProps {
  types: readonly ObjectType[];
  /** The totals aren't any more as the page shows them. */
  onChange(): void;
}

export function ObjectExplorer({ types, onChange }: ObjectExplorerProps) {
  // The split into two components keeps the hooks of TypeExplorer clear of this early choice, as
  // hooks mustn't run conditionally. Rebuilding the array proves to the type checker that it has a
  // first element.
  const [first] = types;
  if (first) return <TypeExplorer types={[first, ...types.slice(1)]} onChange={onChange} />;
  return (
    <EmptyState icon="database" title="No object types yet — a manager can define one under Setup.">
      <p>
        A type says what you keep records of, such as customers or contracts. Files and web addresses fill it.
      </p>
    </EmptyState>
  );
}

/**
 * The limit sent with a query. When the total is higher, the hint under the filters says that only
 * the first ones are listed.
 */
const MOST = 200;

interface TypeExplorerProps extends ObjectExplorerProps {
  /**
   * At least one type, so types[0] can be used below without a check for undefined.
   */
  types: readonly [ObjectType, ...ObjectType[]];
}

function TypeExplorer({ types, onChange }: TypeExplorerProps) {
  const [chosen, setChosen] = usePlace(dataTypePlace);
  const [search, setSearch] = useState("");
  const [filters, setFilters] = useState<readonly ObjectFilter[]>([]);
  // The name of a property, or "" for the entry "Sort by name".
  const [sort, setSort] = useState("");
  const [opened, setOpened] = usePlace(dataObjectPlace);
  // An id that is missing or fits no type falls back to the first type, so there is something to
  // show in either case.
  const type = types.find(({ id }) => id === chosen) ?? types[0];
  // Serves both as part of the query's key and as the request itself. A new filter or search text
  // thus makes another key, and the two can't drift apart.
  const query = { type_id: type.id, q: search, where: filters, sort, limit: MOST };
  // The answer is tagged with the type it was asked for, because an earlier answer may still be
  // held while the next one loads. After a switch from type A to B, data.typeId is still A, so
  // found is undefined and the table gets no rows until B has answered.
  const { data, error, reload } = useCloudQuery(
    ["data-objects", query],
    async () => ({ ...(await listDataObjects(query)), typeId: type.id }),
    { keepsAnswer: true },
  );
  // Those of another type have other columns.
  const found = data?.typeId === type.id ? data : undefined;

  // Filters and sort name properties of one type, so they have to change along with it: the
  // dropdown passes [] and "", an answer from AskBar brings its own.
  const show = (typeId: string, where: readonly ObjectFilter[], by: string) => {
    setChosen(typeId);
    setFilters(where);
    setSort(by);
  };
  return (
    <>
      <AskBar onAnswer={({ type_id, where, sort }) => show(type_id, where, sort ?? "")} />
      <div className="suite-bar">
        <Dropdown
          className="is-framed"
          label="Object type"
          value={type.id}
          groups={toOptions(types.map(({ id, name, objects = 0 }) => [id, `${name} (${objects})`]))}
          onChange={(id) => show(id, [], "")}
        />
        <TextField
          icon="search"
          type="search"
          className="data-search"
          aria-label="Search objects"
          placeholder={`Search ${type.name.toLowerCase()} by name or key`}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <Dropdown
          className="is-framed"
          label="Sort"
          value={sort}
          groups={toOptions([
            ["", "Sort by name"],
            ...type.properties.map(({ name, label }) => [name, `Sort by ${label}`] as const),
          ])}
          onChange={setSort}
        />
      </div>
      <FilterBar key={type.id} properties={type.properties} filters={filters} onChange={setFilters} />
      <SuiteError text={error} />
      {found && (
        <p className="suite-hint">
          {found.total} {found.total === 1 ? "object" : "objects"}
          {found.total > found.objects.length &&
            ` · These are the first ${found.objects.length}. Search or filter to find the others.`}
        </p>
      )}
      <div className="suite-split">
        <ObjectTable
          properties={type.properties}
          objects={found?.objects ?? []}
          selected={opened}
          onOpen={setOpened}
        />
        {opened && (
          <ObjectDrawer
            key={opened}
            id={opened}
            types={types}
            onOpen={setOpened}
            onClose={() => setOpened(null)}
            onChange={() => {
              // The list is fetched again for the changed object, and the parent is told because
              // the totals by type come from its props.
              void reload();
              onChange();
            }}
          />
        )}
      </div>
    </>
  );
}
