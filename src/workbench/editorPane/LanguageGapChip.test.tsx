// @vitest-environment jsdom
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { editor } from "monaco-editor";
import { expect, test } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { noteCheck } from "../language/checkedTexts.ts";
import { StatusBar } from "./StatusBar.tsx";
import type { EditorProblem } from "./useProblems.ts";

/**
 * Renders the status bar in jsdom around a stub of the code editor and reads from the page when it
 * counts problems, names a check state or offers a way to mend a gap. One model and one widget
 * serve all three tests; noting a check for that model is how a test moves the bar from one state
 * to the next. Switching the path by a rerender stands for a change of tab.
 */
const bar = (path: string, root = "/work/shop", problems: EditorProblem[] | null = []) => (
  <StatusBar
    path={path}
    root={root}
    widget={widget}
    problems={problems}
    problemsOpen={false}
    onToggleProblems={() => {}}
  />
);
const nothing = () => ({ dispose() {} });
/**
 * Without options the bar falls back to its own defaults, so the stub needs no indentation.
 */
const model = { getOptions: () => ({}) } as editor.ITextModel;
const widget = {
  focus() {},
  getPosition: () => null,
  getModel: () => model,
  onDidChangeCursorPosition: nothing,
  onDidChangeModel: nothing,
  onDidChangeModelOptions: nothing,
} as unknown as editor.IStandaloneCodeEditor;

test("no errors are counted only where something checks", async () => {
  const { rerender } = render(bar("a.ts"));
  // The text is matched whole after trimming, so this finds the words for screen readers in the
  // count, whatever the numbers are.
  const isCounted = () => screen.queryByText("errors,") !== null;
  expect(isCounted()).toBe(false);
  rerender(bar("a.json"));
  expect(isCounted()).toBe(true);
  rerender(bar("a.c"));
  expect(isCounted()).toBe(false);
  screen.getByText("Not checked");
  rerender(bar("a.ts"));
  act(() => noteCheck(model, "done"));
  expect(isCounted()).toBe(true);
  rerender(bar("a.py"));
  // The gap is looked up asynchronously, so the test has to wait for the chip before it can say
  // that the count is gone.
  await screen.findByText("Python: not trusted");
  expect(isCounted()).toBe(false);
});

test("the number of problems stands only for a known result of the shown file, and opens only a list", async () => {
  const problem = { message: "wrong", severity: 8, startLineNumber: 1, startColumn: 1 };
  const { rerender } = render(bar("a.ts", undefined, [problem]));
  const shown = (name: RegExp) => screen.queryByRole("button", { name }) !== null;
  for (const [check, text] of [
    ["done", /errors/],
    ["running", /Checking…/],
    ["stuck", /TypeScript doesn’t answer/],
  ] as const) {
    act(() => noteCheck(model, check));
    // Filtering all three patterns proves that the expected button is there and that the other two
    // are not.
    expect([/errors/, /Checking…/, /TypeScript doesn’t answer/].filter(shown)).toEqual([text]);
  }
  act(() => noteCheck(model, "done"));
  rerender(bar("a.ts"));
  screen.getByText("errors,");
  expect(shown(/errors/)).toBe(false);
  rerender(bar("a.ts", undefined, null));
  expect(screen.queryByText("errors,")).toBeNull();
});

test("a yes to the question about the folder is remembered", async () => {
  render(bar("a.py"));
  fireEvent.click(await screen.findByText("Python: not trusted"));
  await expect.poll(() => questions.get().length).toBe(1);
  questions.get()[0]?.answer(true);
  await expect.poll(() => isTrustedRoot("/work/shop")).toBe(true);
});
