/** What the user types to name the files that a search concerns: "src/", "*.ts, d.ts", "dist". */

/** "dist" means the folder, and files that end in ".dist". */
export const parseGlobField = (text: string): string[] => text.split(/[\s,]+/).flatMap(globsOfEntry);

function globsOfEntry(entry: string): string[] {
  const named = entry.replace(/^\.\//, "");
  const body = named.replace(/^\//, "").replace(/\/+$/, "");
  if (!body) return [];
  if (/[*?{}[\]]/.test(body)) return [body];
  if (body.startsWith(".")) return [`*${body}`];
  if (named.includes("/")) return [`${body}/**`];
  if (body.includes(".")) return [`*.${body}`];
  return [`${body}/**`, `*.${body}`];
}
