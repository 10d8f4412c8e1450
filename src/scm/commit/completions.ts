/** What completes a commit message: "@" names a person, "#" an issue of the repository. */
import { listAssignees } from "../../services/git/assignees.ts";
import { listOpenIssues } from "../../services/git/issues.ts";

export interface Completion {
  insert: string;
  label: string;
  detail: string;
}
interface CompletionPlace {
  kind: "person" | "issue";
  query: string;
  /** Where the word begins that the completion replaces. */
  start: number;
}

const MAX_SHOWN = 50;

/** The word that ends at the caret, when it is one to complete. */
export function completionPlace(textBefore: string): CompletionPlace | null {
  const [, person, issue] = /(?:^|[\s(])(?:@([a-z\d-]*)|#(\d*))$/i.exec(textBefore) ?? [];
  const query = person ?? issue;
  if (query === undefined) return null;
  return {
    kind: person === undefined ? "issue" : "person",
    query: query.toLowerCase(),
    start: textBefore.length - query.length - 1,
  };
}

/** Asks GitHub once for each kind; without an answer there is nothing to complete. */
export function createCompletions(root: string): (place: CompletionPlace) => Promise<Completion[]> {
  const read = {
    person: async (): Promise<Completion[]> =>
      (await listAssignees(root)).map((login) => ({ insert: `@${login}`, label: `@${login}`, detail: "" })),
    issue: async (): Promise<Completion[]> =>
      (await listOpenIssues(root)).map(({ number, title, state }) => ({
        insert: `#${number}`,
        label: `#${number} ${title}`,
        detail: state,
      })),
  };
  const known: Partial<Record<CompletionPlace["kind"], Promise<Completion[]>>> = {};
  return async ({ kind, query }) => {
    known[kind] ??= read[kind]().catch(() => []);
    const all = await known[kind];
    const fits = ({ insert }: Completion) =>
      kind === "issue" ? insert.startsWith(`#${query}`) : insert.toLowerCase().includes(query);
    return all.filter(fits).slice(0, MAX_SHOWN);
  };
}
