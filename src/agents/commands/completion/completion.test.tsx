// @vitest-environment jsdom
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useRef, useState } from "react";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import {
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../../services/testing/localService.ts";
import { MAX_LISTED_FILES } from "../../../services/workspace/files.ts";
import { setWorkspaceRoot } from "../../../services/workspace/root.ts";
import {
  ComposerAutocompleteMenu,
  completionTokenAt,
  newAgentCommands,
  useComposerAutocomplete,
} from "../index.ts";
import { NO_SOURCES, noteOnFiles, suggestionsFor } from "./suggestions.ts";

/**
 * Shared by all tests; one that needs to see only its own calls clears it first.
 */
const sent = vi.fn();

/**
 * The smallest field that uses the hook: text and caret go in through recompute, and the menu
 * shows what comes out.
 */
function Composer() {
  const [text, setText] = useState("");
  const taRef = useRef<HTMLTextAreaElement>(null);
  const completion = useComposerAutocomplete({ text, setText, taRef, commands: newAgentCommands });
  const { auto, autoIdx, suggestions, recompute, insert, handleKeyDown } = completion;
  return (
    <>
      <textarea
        ref={taRef}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          // Takes the new value from the event, since the text of this render is still the old
          // one.
          recompute(target.value, target.selectionStart);
        }}
        onKeyUp={({ currentTarget }) => recompute(currentTarget.value, currentTarget.selectionStart)}
        onKeyDown={(event) => {
          // True means the list used the key. Enter sends only when the list had no use for it.
          if (!handleKeyDown(event) && event.key === "Enter") {
            event.preventDefault();
            sent(text);
          }
        }}
      />
      <ComposerAutocompleteMenu {...{ auto, autoIdx, suggestions }} onPick={insert} />
    </>
  );
}

let workspace: TestWorkspace;
beforeAll(async () => {
  // jsdom has no scrollIntoView, which the menu calls for the highlighted option.
  Element.prototype.scrollIntoView = () => undefined;
  workspace = await startTestWorkspace();
  writeFiles(workspace.folder, {
    "p/src/finder.ts": "",
    "p/src/app.ts": "",
    "p/.cursor/commands/mend.md": "x",
  });
  // The project is the inner folder, so paths are offered as src/app.ts, without the leading p.
  setWorkspaceRoot(`${workspace.folder}/p`);
});
afterAll(() => workspace.close());

/**
 * The first child holds the text that would be inserted; the hint stands in a second one.
 */
const options = () => screen.queryAllByRole("option").map((option) => option.firstChild?.textContent);
const highlighted = () => screen.getByRole("option", { selected: true }).firstChild?.textContent;

test("files and prefixes for @, chosen with the keys alone", async () => {
  const user = userEvent.setup();
  render(<Composer />);
  const box = screen.getByRole("textbox") as HTMLTextAreaElement;
  await user.type(box, "see @fi");
  // Prefixes come before files. The files are listed asynchronously, hence the wait.
  await waitFor(() => expect(options()).toEqual(["@file:", "@src/finder.ts"]));
  await user.keyboard("{ArrowDown}");
  expect(highlighted()).toBe("@src/finder.ts");
  // Going down from the last of two options wraps to the first. A prefix that waits for a path is
  // inserted without a space, so typing goes on in the same word.
  await user.keyboard("{ArrowDown}{Enter}");
  expect(box.value).toBe("see @file:");
  await user.keyboard("app");
  // The search drops "file:" and looks for "app" alone.
  await waitFor(() => expect(options()).toEqual(["@src/app.ts"]));
  await user.keyboard("{Tab}");
  expect(box.value).toBe("see @src/app.ts ");
  // The space behind the inserted path ended the word, so the list is closed and Enter sends.
  await user.keyboard("{Enter}");
  expect(sent).toHaveBeenCalledWith("see @src/app.ts ");
});

test("commands for / in the middle of a text; Escape closes the list until the word changes", async () => {
  const user = userEvent.setup();
  render(<Composer />);
  const box = screen.getByRole("textbox") as HTMLTextAreaElement;
  await user.type(box, "use /mod now");
  // Position 8 lies right behind "/mod". Moving the caret this way types nothing, so it takes the
  // key-up of the next Escape to open the list; the second Escape then closes it.
  box.setSelectionRange(8, 8);
  await user.keyboard("{Escape}");
  await waitFor(() => expect(options()).toContain("/model"));
  await user.keyboard("{Escape}");
  expect(options()).toEqual([]);
  await user.keyboard("e");
  // Names that begin with the typed word come first, then those that merely contain it.
  expect(options()).toEqual(["/model", "/max-mode"]);
  await user.pointer({ keys: "[MouseLeft]", target: screen.getByText("/model") });
  // Two spaces: one comes with the inserted command, the other already stood before "now".
  expect(box.value).toBe("use /model  now");
  expect(document.activeElement).toBe(box);
});

test("Enter completes the beginning of a name, and sends the whole one", async () => {
  const user = userEvent.setup();
  render(<Composer />);
  const box = screen.getByRole("textbox") as HTMLTextAreaElement;
  await user.type(box, "/hel{Enter}");
  expect(box.value).toBe("/help ");
  // The first test has already sent something, which would otherwise count here.
  sent.mockClear();
  await user.clear(box);
  await user.type(box, "/help{Enter}");
  expect(sent).toHaveBeenCalledWith("/help");
});

test("files that @ doesn't offer are spoken of", () => {
  const token = completionTokenAt("@part", 5);
  const noteFor = (count: number, typed = token) => {
    const sources = { ...NO_SOURCES, paths: Array.from({ length: count }, (_, n) => `part${n}.ts`) };
    return noteOnFiles(
      typed,
      sources,
      suggestionsFor(typed, sources, () => []),
    );
  };
  // With three files all are shown and nothing is left out. Thirty matches reach the limit of
  // twenty shown files, so typing more helps.
  expect(noteFor(3)).toBe("");
  expect(noteFor(30)).toContain("Type more");
  // Here the list of files is itself cut off at its limit, and more typing can't bring up a file
  // that was never listed.
  expect(noteFor(MAX_LISTED_FILES, completionTokenAt("@elsewhere", 10))).toContain("too many files");
});

test("a token is the word that ends at the caret", () => {
  expect(completionTokenAt("a @b c", 4)).toEqual({ kind: "at", token: "@b", start: 2 });
  // Behind the space the word at the caret is empty, so there is no kind and the start is the
  // caret itself.
  expect(completionTokenAt("a @b c", 5)).toEqual({ kind: null, token: "", start: 5 });
  // The sign must begin the word, so an @ in the middle of one opens no list.
  expect(completionTokenAt("a@b", 3).kind).toBeNull();
});
