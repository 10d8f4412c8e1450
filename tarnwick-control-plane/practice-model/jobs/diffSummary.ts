/**
 * Reads a unified diff into one record per file and words it as a line per file or as a commit
 * subject. Sections for the same path are merged, so the line counts are sums over repeated edits.
 * Both wordings look for names that are declared on added lines but not on removed ones. Paths,
 * states and lines are taken from the diff text alone.
 */
export interface ChangedFile {
  path: string;
  state: "added" | "deleted" | "changed";
  added: string[];
  removed: string[];
}

/** Reads what it can of a unified diff, with or without git's own headers; the last file may be cut off. */
export function readDiff(diff: string): ChangedFile[] {
  // The lookahead splits without consuming the header, so each section keeps the lines that its
  // path and state are read from.
  const start = /^diff --git /m.test(diff) ? /^(?=diff --git )/m : /^(?=--- .*\n\+\+\+ )/m;
  const files = new Map<string, ChangedFile>();
  for (const section of diff.split(start)) {
    const path = /^(?:diff --git .* "?|\+\+\+ )b\/(.+?)"?$/m.exec(section)?.[1];
    const deleted = /^--- a\/(.+)\n\+\+\+ \/dev\/null/m.exec(section)?.[1];
    const name = path ?? deleted;
    if (!name) continue;
    const lines = section.split("\n");
    const hunks = lines.findIndex((line) => line.startsWith("@@"));
    // Starting at the first hunk keeps the "+++" and "---" headers out of the counted lines.
    const body = hunks < 0 ? [] : lines.slice(hunks);
    const marked = (mark: string) =>
      body.filter((line) => line.startsWith(mark)).map((line) => line.slice(1));
    const isNew = /^(?:new file|--- \/dev\/null)/m.test(section);
    const isGone = /^(?:deleted file|\+\+\+ \/dev\/null)/m.test(section);
    // An agent may have edited one file several times.
    const before = files.get(name);
    // A plain later edit keeps the earlier state, so a file that was added and then edited still
    // counts as added.
    files.set(name, {
      path: name,
      state: isGone ? "deleted" : isNew ? "added" : (before?.state ?? "changed"),
      added: [...(before?.added ?? []), ...marked("+")],
      removed: [...(before?.removed ?? []), ...marked("-")],
    });
  }
  return [...files.values()];
}

const NAME =
  /\b(?:function|class|interface|type|def|fn|func|struct)\s+([A-Za-z_]\w*)|^\s*(?:export )?const ([A-Za-z_]\w*) = (?:async )?\(/;

/** Functions and types that a change introduces. */
function newNames({ added, removed }: ChangedFile): string[] {
  const find = (lines: string[]) => lines.flatMap((line) => NAME.exec(line)?.slice(1).filter(Boolean) ?? []);
  // A name that also stands on a removed line was there before; a changed signature is therefore
  // not an addition.
  const old = new Set(find(removed));
  return [...new Set(find(added))].filter((name) => !old.has(name));
}

const fileName = (path: string) => path.split("/").pop() ?? path;
const VERBS = { added: "add", deleted: "remove", changed: "update" } as const;

export function describeFile(file: ChangedFile): string {
  const names = newNames(file).slice(0, 3);
  const detail =
    names.length && file.state === "changed" ? `add ${names.join(", ")} to ` : `${VERBS[file.state]} `;
  return `${detail}${file.path} (+${file.added.length} −${file.removed.length})`;
}

/** "feat(cart): add total to cart.ts", at most 72 characters. */
export function commitSubject(files: ChangedFile[]): string {
  const all = (pattern: RegExp) => files.every(({ path }) => pattern.test(path));
  const adds = files.some((file) => file.state === "added" || newNames(file).length > 0);
  // A type needs every path to match, so one source file beside the docs moves the result on to
  // feat or fix.
  const type = all(/\.(md|txt)$|^docs\//)
    ? "docs"
    : all(/test|spec/i)
      ? "test"
      : all(/(^|\/)(package(-lock)?\.json|\.[^/]+|Dockerfile|.*\.(ya?ml|toml|lock))$/)
        ? "chore"
        : adds
          ? "feat"
          : "fix";
  // "src/cart/total.ts" gives the scope cart; a file at the root gives an empty one, which is left
  // out.
  const folders = new Set(files.map(({ path }) => path.split("/").slice(0, -1).pop() ?? ""));
  const scope = folders.size === 1 ? [...folders][0] : "";
  const [first] = files;
  const isAlike = files.every(({ state }) => state === first?.state);
  const names = first && files.length === 1 && first.state === "changed" ? newNames(first).slice(0, 2) : [];
  const subject = names.length
    ? `add ${names.join(" and ")} to ${fileName(first?.path ?? "")}`
    : files.length <= 2
      ? files.map(({ path, state }) => `${VERBS[state]} ${fileName(path)}`).join(" and ")
      : `${VERBS[(isAlike && first?.state) || "changed"]} ${files.length} files`;
  return `${type}${scope ? `(${scope})` : ""}: ${subject}`.slice(0, 72);
}
