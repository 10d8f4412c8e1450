/*
 * Checks parseUnifiedDiff on hand-written diffs: line numbers, counts, file names and the binary
 * mark. The rows helper flattens each parsed file into short strings, with "old -> new" as the
 * name only where the two differ.
 */
import { expect, it } from "vitest";
import { parseUnifiedDiff } from "./unifiedDiff.ts";

/** "type old new text" of each row. */
const rows = (text: string) =>
  parseUnifiedDiff(text).map(({ path, oldPath, additions, deletions, binary, lines }) => ({
    names: oldPath === path ? path : `${oldPath} -> ${path}`,
    counts: binary ? "binary" : `+${additions} -${deletions}`,
    lines: lines.map(({ type, oldLine = "", newLine = "", text }) => `${type} ${oldLine}:${newLine} ${text}`),
  }));

it("numbers lines on both sides, and takes no line of a hunk for a header", () => {
  const text = `warning: ignored
diff --git a/q.sql b/q.sql
index 1..2 100644
--- a/q.sql
+++ b/q.sql
@@ -10,3 +10,3 @@ select
 one
--- old note
+++ new note
\\ No newline at end of file
@@ -30 +30 @@
-x
`;
  // "--- old note" is a deleted line whose own text begins with "--": after the first hunk line,
  // the first sign alone decides. Both sides count from 10, and the second hunk starts again at
  // 30.
  expect(rows(text)).toEqual([
    {
      names: "q.sql",
      counts: "+1 -2",
      lines: [
        "hunk : @@ -10,3 +10,3 @@ select",
        "context 10:10 one",
        "del 11: -- old note",
        "add :11 ++ new note",
        "hunk : @@ -30 +30 @@",
        "del 30: x",
      ],
    },
  ]);
});

it.each([
  [
    "created",
    "diff --git a/n b/n\nnew file mode 100644\n--- /dev/null\n+++ b/n\n@@ -0,0 +1 @@\n+a",
    "n",
    "+1 -0",
  ],
  [
    "deleted",
    "diff --git a/n b/n\ndeleted file mode 1\n--- a/n\n+++ /dev/null\n@@ -1 +0,0 @@\n-a",
    "n",
    "+0 -1",
  ],
  ["renamed", "diff --git a/a b/c b/d b/e\nrename from a b/c\nrename to d b/e", "a b/c -> d b/e", "+0 -0"],
  ["binary", "diff --git a/i.png b/i.png\nBinary files a/i.png and b/i.png differ", "i.png", "binary"],
  ["quoted", 'diff --git "a/\\303\\251 1" "b/\\303\\251 1"\n--- "a/\\303\\251 1"\t', "é 1", "+0 -0"],
  ["blanks", "diff --git a/a b b/a b\n--- a/a b\t\n+++ b/a b\t", "a b", "+0 -0"],
])("names a file that was %s", (_what, text, names, counts) => {
  expect(rows(text)).toMatchObject([{ names, counts }]);
});

it("finds nothing in other texts", () => {
  expect(parseUnifiedDiff("")).toEqual([]);
  // Without a "diff --git" line no file is started, so even a well-formed hunk is dropped.
  expect(parseUnifiedDiff("--- a\n+++ b\n@@ -1 +1 @@\n+a")).toEqual([]);
});

it("takes a name whole, also where a folder ends like the second side begins", () => {
  const binary = "Binary files differ";
  // The first header splits into two equal halves, which settles the name. The second doesn't, and
  // its pattern match cuts at the last " b/", so the "rename from" and "rename to" lines have to
  // correct both names.
  const text = `diff --git a/Plan b/logo.png b/Plan b/logo.png
${binary}
diff --git a/Plan b/a b/Plan b/b
similarity index 100%
rename from Plan b/a
rename to Plan b/b
`;
  expect(rows(text).map(({ names }) => names)).toEqual(["Plan b/logo.png", "Plan b/a -> Plan b/b"]);
});
