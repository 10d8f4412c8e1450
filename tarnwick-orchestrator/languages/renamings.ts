/** What a server answers to a new name: texts to write at places in files. */
import type { Location, TextEdit, WorkspaceEdit } from "vscode-languageserver-protocol/node";

/** Servers write them down in either of two ways. */
export const editsOf = ({ changes, documentChanges = [] }: WorkspaceEdit, uri: string): TextEdit[] => [
  ...(changes?.[uri] ?? []),
  ...documentChanges.flatMap((change) =>
    "textDocument" in change && change.textDocument.uri === uri ? (change.edits as TextEdit[]) : [],
  ),
];

export const filesIn = ({ changes = {}, documentChanges = [] }: WorkspaceEdit): string[] => [
  ...Object.keys(changes),
  ...documentChanges.flatMap((change) => ("textDocument" in change ? change.textDocument.uri : [])),
];

/**
 * Compilers end a renaming at imports and exports, and write `area as surface` there. It goes on from there, to where the
 * name comes from and to whoever gets it. `ask` answers null for what has to keep its name, as in packages: only that
 * stays behind an `as`.
 */
export async function renameThroughImports(
  first: WorkspaceEdit,
  newName: string,
  ask: (place: Location) => Promise<WorkspaceEdit | null>,
  declarationsOf: (place: Location) => Promise<Location[]>,
): Promise<WorkspaceEdit> {
  const found = new Map<string, Location & TextEdit>();
  const idOf = ({ uri, range: { start } }: Location) => `${uri}:${start.line}:${start.character}`;
  const asked = new Set<string>();
  const answers = [first];
  for (const answer of answers) {
    const ends: Location[] = [];
    for (const uri of new Set(filesIn(answer)))
      for (const edit of editsOf(answer, uri)) {
        const place = { ...edit, uri };
        const known = found.get(idOf(place));
        // Where one answer keeps the name on the one side of the `as` and one on the other, neither side has it any more.
        const newText = known && known.newText !== edit.newText ? newName : edit.newText;
        found.set(idOf(place), { ...place, newText });
        if (edit.newText.includes(" as ")) ends.push(place);
      }
    for (const end of ends)
      for (const place of [end, ...(await declarationsOf(end))]) {
        if (asked.has(idOf(place))) continue;
        asked.add(idOf(place));
        const more = await ask(place);
        if (more) answers.push(more);
      }
  }
  if (answers.length === 1) return first;
  const places = [...found.values()];
  const editsIn = (file: string) =>
    places.filter(({ uri }) => uri === file).map(({ range, newText }) => ({ range, newText }));
  const files = [...new Set(places.map(({ uri }) => uri))];
  return { changes: Object.fromEntries(files.map((file) => [file, editsIn(file)])) };
}
