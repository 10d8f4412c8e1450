/*
 * Shows the roles that can be hired, narrowed by a search text and a department, and reports the
 * chosen one to the parent. Nothing is fetched here: the matches are worked out from the given
 * roles in each render, so only the two filters are state. The count, the list and the note for an
 * empty result all come from that one filtered array.
 */
import { useRef, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { Tag } from "../../../app/controls/Tag.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useArrival } from "../../../app/useArrival.ts";
import type { RunRole } from "../../../lib/agentTeam/records.ts";

/**
 * Limits the list items drawn, not the search. With 450 matches the status says 450 roles while
 * the first 200 are listed; a narrower search brings up the others.
 */
const MOST_SHOWN = 200;

interface RoleCatalogProps {
  roles: readonly RunRole[];
  onChoose(role: RunRole): void;
}

export function RoleCatalog({ roles, onChoose }: RoleCatalogProps) {
  const field = useRef<HTMLInputElement>(null);
  useArrival(field);
  const [search, setSearch] = useState("");
  // Empty stands for all departments, as in the first option of the dropdown, and makes the filter
  // skip its test of the category.
  const [department, setDepartment] = useState("");
  // Taken from all roles and not from the matches, so that the choices don't shrink while someone
  // types. The Set drops repeats, and the spread makes a new array, so sorting leaves roles
  // untouched.
  const departments = [...new Set(roles.map(({ category }) => category))].sort();
  // A search of nothing but spaces becomes empty, and since each string includes the empty one, it
  // then excludes no role.
  const wanted = search.trim().toLowerCase();
  // The search has to occur as one unbroken piece: "sales email" doesn't find a role that has the
  // two words apart. A missing industry defaults to an empty text; otherwise the word "undefined"
  // would be searched too, and "fine" would match it.
  const found = roles.filter(
    ({ category, name, description, industry = "" }) =>
      (!department || category === department) &&
      `${name} ${description} ${industry}`.toLowerCase().includes(wanted),
  );
  return (
    <>
      <div className="suite-bar">
        <TextField
          ref={field}
          className="run-search"
          type="search"
          icon="search"
          aria-label="Search roles, skills or industries"
          placeholder="Search roles, skills or industries"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <Dropdown
          className="is-framed"
          label="Department"
          value={department}
          groups={toOptions([["", "All departments"], ...departments.map((name) => [name, name] as const)])}
          onChange={setDepartment}
        />
        <p role="status">{found.length} roles</p>
      </div>
      <ul className="run-roles">
        {found.slice(0, MOST_SHOWN).map((role) => (
          <li key={role.slug}>
            <strong>{role.name}</strong>
            <p className="suite-hint">{role.description}</p>
            <footer>
              <Tag>{role.category}</Tag>
              {role.industry && role.industry !== "general" && <Tag>{role.industry}</Tag>}
              <Button aria-label={`Hire ${role.name}`} onClick={() => onChoose(role)}>
                Hire
              </Button>
            </footer>
          </li>
        ))}
      </ul>
      {found.length === 0 && (
        <EmptyState icon="search" title="No role matches">
          Try another word, or choose a department to see all of its roles.
        </EmptyState>
      )}
    </>
  );
}
