// @vitest-environment jsdom
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { editor } from "monaco-editor";
import { expect, test } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { noteChecked } from "../language/checkedTexts.ts";
import { StatusBar } from "./StatusBar.tsx";

const bar = (path: string, root = "/work/shop") => (
  <StatusBar
    path={path}
    root={root}
    widget={widget}
    problems={[]}
    problemsOpen={false}
    onToggleProblems={() => {}}
  />
);
const nothing = () => ({ dispose() {} });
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
  const isCounted = () => screen.queryByText("errors,") !== null;
  expect(isCounted()).toBe(false);
  rerender(bar("a.json"));
  expect(isCounted()).toBe(true);
  rerender(bar("a.c"));
  expect(isCounted()).toBe(false);
  screen.getByText("Not checked");
  rerender(bar("a.ts"));
  act(() => noteChecked(model));
  expect(isCounted()).toBe(true);
  rerender(bar("a.py"));
  await screen.findByText("Python: not trusted");
  expect(isCounted()).toBe(false);
});

test("a yes to the question about the folder is remembered", async () => {
  render(bar("a.py"));
  fireEvent.click(await screen.findByText("Python: not trusted"));
  await expect.poll(() => questions.get().length).toBe(1);
  questions.get()[0]?.answer(true);
  await expect.poll(() => isTrustedRoot("/work/shop")).toBe(true);
});
