/** What the user types to name the files that a search concerns: "src/", "*.{ts,tsx}", "dist, d.ts". */

/** "dist" means the folder, and files that end in ".dist". */
export const parseGlobField = (text: string): string[] => entriesOf(text).flatMap(globsOfEntry);

/** Reads patterns, each of which also means the file or folder of that very name: a name alone at any depth, a path from the top. */
export const parseFilesField = (text: string): string[] => [
  ...new Set([...parseGlobField(text), ...entriesOf(text).flatMap(globsOfName)]),
];

/** Commas within braces part choices, not entries. */
const entriesOf = (text: string) =>
  (text.match(/(?:\{[^{}]*\}|[^\s,])+/g) ?? []).map((entry) => entry.replace(/\s/g, ""));
const bodyOf = (entry: string) => entry.replace(/^\.\//, "").replace(/^\//, "").replace(/\/+$/, "");
const isGlob = (body: string) => /[*?{}[\]]/.test(body);

function globsOfEntry(entry: string): string[] {
  const body = bodyOf(entry);
  if (!body) return [];
  if (isGlob(body)) return [body];
  if (body.startsWith(".")) return [`*${body}`];
  if (entry.replace(/^\.\//, "").includes("/")) return [`${body}/**`];
  if (body.includes(".")) return [`*.${body}`];
  return [`${body}/**`, `*.${body}`];
}

function globsOfName(entry: string): string[] {
  const body = bodyOf(entry);
  if (!body || isGlob(body)) return [];
  return entry.includes("/") ? [`/${body}`, `${body}/**`] : [body, `**/${body}/**`];
}
