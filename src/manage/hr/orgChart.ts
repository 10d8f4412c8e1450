import type { HrPerson } from "../../lib/manage/hr.ts";

/**
 * Everybody with how deep they stand, reports below their manager. Whoever can't be reached from the top, as
 * people who manage each other, follows at the end.
 */
export function orgChartRows(people: readonly HrPerson[]): [person: HrPerson, depth: number][] {
  const reports = Map.groupBy(people, ({ manager_user_id }) => manager_user_id);
  const rows = new Map<HrPerson, number>();
  const walk = (managerId: string | null, depth: number) => {
    const group = reports.get(managerId) ?? [];
    for (const person of group.toSorted((a, b) => a.name.localeCompare(b.name))) {
      if (rows.has(person)) continue;
      rows.set(person, depth);
      walk(person.user_id, depth + 1);
    }
  };
  walk(null, 0);
  for (const person of people) if (!rows.has(person)) rows.set(person, 0);
  return [...rows];
}
