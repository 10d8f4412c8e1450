// @vitest-environment jsdom
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { loadTestCodeEditor } from "../../app/codeEditor/testing/codeEditor.ts";
import { openDocument } from "../../app/documents/documents.ts";
import type { LspPlace } from "../../services/orchestrator/languageServers.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { findDefinitions } from "./definitions.ts";
import { rename } from "./rename.ts";

const { folder: root } = await openTestWorkspace();
/**
 * A folder that is not opened in the workspace, as a language's own library would be.
 */
const library = mkdtempSync(path.join(tmpdir(), "library-"));
const print = path.join(library, "print.go");

/** Like a language's server, it knows the project and what that uses; nobody may start one for the library alone. */
const server = vi.hoisted(() => ({ answer: (_place: LspPlace): object[] => [] }));
// Vitest lifts this above the imports, which is why `server` has to be hoisted too. The rest of
// the module stays real, and the rename at the end depends on that.
vi.mock("../../services/orchestrator/languageServers.ts", async (original) => ({
  ...(await original<object>()),
  // Looks up `server.answer` at the time of the call, so a test can set its own answer later.
  lspDefinition: async (place: LspPlace) => server.answer(place),
}));

it("leads on from a library's text outside the open folders", async () => {
  onTestFinished(() => rmSync(library, { recursive: true }));
  writeFileSync(path.join(root, "main.go"), "fmt.Println()\n");
  writeFileSync(print, "func newPrinter() {}\nfunc Println() { newPrinter() }\n");
  server.answer = (place) => {
    // Nothing is known for the library as a root of its own. The second lookup below therefore
    // succeeds only if it is asked in the name of the project.
    if (place.root !== root) return [];
    return place.path === print
      ? [{ path: "", line: 0, character: 5 }]
      : [{ path: print, line: 1, character: 5 }];
  };
  const monaco = await loadTestCodeEditor();
  const { model } = await openDocument({ root, path: "main.go" });
  // The result may be one location, a list or null; wrapping and flattening gives the first in
  // each case.
  const [found] = [await findDefinitions(monaco, model, { lineNumber: 1, column: 6 })].flat();
  expect(found).toMatchObject({ uri: { path: print }, range: { startLineNumber: 2 } });

  const other = await openDocument({ root: library, path: "print.go" });
  // Inside `newPrinter` on the second line. The answer has an empty path, which stands for the
  // text that was asked about.
  const at = { lineNumber: 2, column: 20 };
  const next = await findDefinitions(monaco, other.model, at);
  expect([next].flat()).toMatchObject([{ uri: { path: print }, range: { startLineNumber: 1 } }]);
  await expect(rename(monaco, other.model, at as never, "press")).rejects.toThrow("can’t be changed here");
  // The project's own text passes the check that stopped the library's, and gets as far as the
  // refusal for a folder that isn't trusted.
  const own = rename(monaco, model, { lineNumber: 1, column: 6 } as never, "Print");
  await expect(own).rejects.toThrow("Go: not trusted");
});
