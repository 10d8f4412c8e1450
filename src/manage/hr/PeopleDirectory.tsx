import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import type { HrPerson } from "../../lib/manage/hr.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { orgChartRows } from "./orgChart.ts";

export function PeopleDirectory({ people }: { people: readonly HrPerson[] }) {
  const [search, setSearch] = useState("");
  const [isChart, setIsChart] = useState(false);
  const found = people.filter(({ name, email, title, department }) =>
    [name, email, title, department].join(" ").toLowerCase().includes(search.toLowerCase()),
  );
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
        <Button variant="quiet" aria-pressed={!isChart} onClick={() => setIsChart(false)}>
          Directory
        </Button>
        <Button variant="quiet" aria-pressed={isChart} onClick={() => setIsChart(true)}>
          Org chart
        </Button>
      </div>
      {isChart ? (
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

const PersonRow = ({ name, title, department, location, email }: HrPerson) => (
  <li className="suite-row">
    <span>
      {name} <small>{[title, department, location].filter(Boolean).join(" · ")}</small>
    </span>
    <a
      href={`mailto:${email}`}
      onClick={(event) => {
        event.preventDefault();
        void openExternalUrl(`mailto:${email}`);
      }}
    >
      {email}
    </a>
  </li>
);
