/** What the user types to name the files that a search concerns: "src/", "*.ts, d.ts", "dist". */

/** "dist" means the folder, and files that end in ".dist". */
export const parseGlobField = (text: string): string[] => entriesOf(text).flatMap(globsOfEntry);

/** What is to be searched may also be a folder with a dot in its name. */
export const parseIncludeField = (text: string): string[] => [
  ...new Set(entriesOf(text).flatMap((entry) => [...globsOfEntry(entry), ...folderGlob(bodyOf(entry))])),
];

const entriesOf = (text: string) => text.split(/[\s,]+/);
const bodyOf = (entry: string) => entry.replace(/^\.\//, "").replace(/^\//, "").replace(/\/+$/, "");
const isGlob = (body: string) => /[*?{}[\]]/.test(body);
const folderGlob = (body: string) => (body && !isGlob(body) ? [`${body}/**`] : []);

function globsOfEntry(entry: string): string[] {
  const named = entry.replace(/^\.\//, "");
  const body = bodyOf(entry);
  if (!body) return [];
  if (isGlob(body)) return [body];
  if (body.startsWith(".")) return [`*${body}`];
  if (named.includes("/")) return [`${body}/**`];
  if (body.includes(".")) return [`*.${body}`];
  return [`${body}/**`, `*.${body}`];
}
