/** The GitHub issue that the user works on, one in each folder. */
import { createLocalStore } from "../localStore.ts";

export interface ActiveIssue {
  number: number;
  title: string;
  url: string;
  root: string;
  /** Made for the issue. */
  branch?: string | undefined;
}

/**
 * An empty root gets the slot "_". Reading, setting and clearing all go through this, so they meet
 * at the same key.
 */
const keyOf = (root: string) => root || "_";

const issues = createLocalStore<Record<string, ActiveIssue>>({
  key: "tarnwick.activeIssue",
  // Only the outer value is checked: null or a string becomes an empty record, while the entries
  // are taken as they were stored.
  read: (stored) => (stored && typeof stored === "object" ? (stored as Record<string, ActiveIssue>) : {}),
  windowEvent: "tarnwick.activeIssue.changed",
});

export const getActiveIssue = (root: string): ActiveIssue | null => issues.get()[keyOf(root)] ?? null;
export const onActiveIssueChanged = issues.subscribe;

export const setActiveIssue = (issue: ActiveIssue): void =>
  issues.set((all) => ({ ...all, [keyOf(issue.root)]: issue }));

export function clearActiveIssue(root: string): void {
  // With nothing noted for the folder, the store is not written to.
  if (!getActiveIssue(root)) return;
  issues.set((all) => Object.fromEntries(Object.entries(all).filter(([key]) => key !== keyOf(root))));
}

const TITLE_LENGTH = 40;
const dashed = (text: string, others: RegExp) => text.replace(others, "-").replace(/^-+|-+$/g, "");

/** "${user}/issue-${number}-${title}" → "ada/issue-42-fix-login" */
export function issueBranchName(template: string, number: number, title: string, user = ""): string {
  const values: Record<string, string> = {
    number: String(number),
    title: dashed(title.toLowerCase(), /[^a-z0-9]+/g).slice(0, TITLE_LENGTH),
    user: user || "issue",
  };
  // A placeholder with another name stays in the text here, and the cleaning below turns its "${"
  // and "}" into dashes.
  const name = template.replace(/\$\{(number|title|user)\}/g, (_, key: string) => values[key] ?? "");
  // Slashes survive, so "ada/issue-42" keeps its two parts. A dash left where the title was cut
  // goes too, if it ends the name.
  return dashed(name, /[^A-Za-z0-9/_-]+/g);
}
