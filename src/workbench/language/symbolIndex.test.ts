/*
 * Writes small source files into a real workspace folder and checks which definition the search by
 * name picks. The folder is opened once for all tests and its files stay, so the second test also
 * asks from the main.rb that the first has written. What is expected depends on the asking file:
 * in C and shell its own definition wins, elsewhere another file's does.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/index.ts";
import { findSymbolDefinition } from "./symbolIndex.ts";

let workspace: TestWorkspace;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  setWorkspaceRoot(workspace.folder);
});
afterAll(async () => {
  setWorkspaceRoot("");
  await workspace.close();
});

it("finds where a name is defined, in however many files, another file's first", async () => {
  // These only use the name, and they are more than the 800 files that an index would read: they
  // must neither count as definitions nor hide the real one.
  const others = Array.from({ length: 900 }, (_, n) => [`a/file${n}.rb`, "turn_on\n"]);
  writeFiles(workspace.folder, {
    ...Object.fromEntries(others),
    "deep/er/lamp.rb": "class Lamp\n  def turn_on(level)\n  end\nend\n",
    "main.rb": "def turn_on()\nend\n",
    "notes.md": "def turn_on(x)\n",
  });
  // The asking file defines the name too but comes second, and notes.md is no source file.
  expect(await findSymbolDefinition("turn_on", "main.rb")).toMatchObject({
    path: "deep/er/lamp.rb",
    lineNo: 2,
  });
  expect(await findSymbolDefinition("turn_on", "deep/er/lamp.rb")).toMatchObject({ path: "main.rb" });
  // Part of a name is no match: the underscore belongs to the word, so "turn" doesn't end inside
  // "turn_on".
  expect(await findSymbolDefinition("turn", "main.rb")).toBeUndefined();
});

it("finds functions that no word tells, a file's own first", async () => {
  writeFiles(workspace.folder, {
    "c/sum.h": "int add(int a, int b);\n#define LIMIT 3\n",
    "c/sum.c":
      '#include "sum.h"\n\nint add(int a, int b) { return a + b; }\nstatic char *\nname_of(int n)\n{\n}\n',
    "c/main.c": "int main(void) {\n  add(LIMIT, 2);\n}\n",
    "sh/lib.sh": "usage() {\n}\nfunction build {\n  usage\n}\n",
    "sh/run.sh": "build\nusage () {\n}\n",
    "Sum.java": "class Sum {\n  public static <T> int total(T a) {\n    total(a);\n",
    "sum.go": "package sum\n\nfunc (s *Sum) Grow(by int) {\n",
  });
  // By name: the file it is asked from, then the expected path and line. The declaration of add in
  // sum.h must not win over its body in sum.c, and usage, defined in both scripts, is taken from
  // the asking one.
  const places = {
    add: ["c/main.c", "c/sum.c:3"],
    LIMIT: ["c/main.c", "c/sum.h:2"],
    name_of: ["c/main.c", "c/sum.c:5"],
    main: ["c/main.c", "c/main.c:1"],
    usage: ["sh/run.sh", "sh/run.sh:2"],
    build: ["sh/run.sh", "sh/lib.sh:3"],
    total: ["main.rb", "Sum.java:2"],
    Grow: ["main.rb", "sum.go:3"],
  };
  for (const [name, [from, place]] of Object.entries(places)) {
    const found = await findSymbolDefinition(name, from as string);
    expect(`${found?.path}:${found?.lineNo}`).toBe(place);
  }
});
