/*
 * Shows the people as a directory with a search, or as an indented org chart. The search narrows
 * the directory only; the chart is made from everybody, whatever is typed. Both the search and the
 * choice of view are local state, so they start afresh when this is opened again.
 */
import { useState } from "react";
import { TextField } from "../../app/controls/TextField.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import type { HrPerson } from "../../lib/manage/hr.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { orgChartRows } from "./orgChart.ts";

export function PeopleDirectory({ people }: { people: readonly HrPerson[] }) {
  const [search, setSearch] = useState("");
  const [view, setView] = useState<"directory" | "chart">("directory");
  // The four fields are joined to one text, in which the search has to occur as a whole, in any
  // case: “eng” finds the title “Engineer”. A field that is null or undefined joins as empty text.
  // An empty search is part of every text, so it finds everybody.
  const found = people.filter(({ name, email, title, department }) =>
    [name, email, title, department].join(" ").toLowerCase().includes(search.toLowerCase()),
  );
  // Each row of the chart is a person with a depth, and is moved in by 20 pixels a level: 40 at
  // depth 2. At depth 0 there is no indent and no branch sign.
  return (
    <>
      <div className="suite-bar">
        <TextField
          className="hr-search"
          icon="search"
          type="search"
          aria-label="Search people, titles, departments"
          placeholder="Search people, titles, departments"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <SuiteTabs
          label="Show people as"
          tabs={[
            ["directory", "Directory"],
            ["chart", "Org chart"],
          ]}
          value={view}
          onChange={setView}
        />
      </div>
      {view === "chart" ? (
        <ul className="suite-rows selectable">
          {orgChartRows(people).map(([{ user_id, name, title }, depth]) => (
            <li key={user_id} className="suite-row" style={{ paddingLeft: depth * 20 }}>
              <span>
                {depth > 0 && "└ "}
                {name} <small>{title}</small>
              </span>
            </li>
          ))}
        </ul>
      ) : (
        <ul className="suite-rows selectable">
          {found.map((person) => (
            <PersonRow key={person.user_id} {...person} />
          ))}
          {found.length === 0 && <li className="suite-hint">Nobody matches.</li>}
        </ul>
      )}
    </>
  );
}

/**
 * Title, department and location are filtered before the join, so a missing one leaves no stray
 * dot.
 */
const PersonRow = ({ name, title, department, location, email }: HrPerson) => (
  <li className="suite-row">
    <span>
      {name} <small>{[title, department, location].filter(Boolean).join(" · ")}</small>
    </span>
    <a
      href={`mailto:${email}`}
      onClick={(event) => {
        // Keeps the page from following the link itself, as the address is handed to
        // `openExternalUrl` instead. The `href` still makes it a real link, which can be focused
        // and copied.
        event.preventDefault();
        void openExternalUrl(`mailto:${email}`);
      }}
    >
      {email}
    </a>
  </li>
);
