export interface Period {
  /** "2026-12-31" */
  starts_on: string;
  /** Included. */
  ends_on: string;
  half_day: "am" | "pm" | null;
}

const DAY = 24 * 60 * 60 * 1000;
export const addDays = (date: string, days: number): string =>
  new Date(Date.parse(date) + days * DAY).toISOString().slice(0, 10);

function isWorkingDay(date: string, holidays: ReadonlySet<string>): boolean {
  const weekday = new Date(date).getUTCDay();
  return weekday !== 0 && weekday !== 6 && !holidays.has(date);
}

/** The date itself, or the next one after or before it. */
export function nearestWorkingDay(date: string, step: 1 | -1, holidays: ReadonlySet<string>): string {
  let nearest = date;
  while (!isWorkingDay(nearest, holidays)) nearest = addDays(nearest, step);
  return nearest;
}

/** From Monday to Friday without holidays; of a period that reaches beyond the year, what lies in it. */
export function countWorkingDays(
  { starts_on, ends_on, half_day }: Period,
  holidays: ReadonlySet<string>,
  year?: number,
): number {
  const first = year && starts_on < `${year}-01-01` ? `${year}-01-01` : starts_on;
  const last = year && ends_on > `${year}-12-31` ? `${year}-12-31` : ends_on;
  const days = listDays({ starts_on: first, ends_on: last }).filter((date) => isWorkingDay(date, holidays));
  return half_day ? days.length / 2 : days.length;
}

export function listDays({ starts_on, ends_on }: Omit<Period, "half_day">): string[] {
  const days: string[] = [];
  for (let date = starts_on; date <= ends_on; date = addDays(date, 1)) days.push(date);
  return days;
}
