// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { editor } from "monaco-editor";
import { afterEach, expect, test } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { StatusBar } from "./StatusBar.tsx";

afterEach(cleanup);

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
const widget = {
  getPosition: () => null,
  getModel: () => null,
  onDidChangeCursorPosition: nothing,
  onDidChangeModel: nothing,
  onDidChangeModelOptions: nothing,
} as unknown as editor.IStandaloneCodeEditor;

test("no errors are counted only where something checks", async () => {
  const { rerender } = render(bar("a.ts"));
  expect(screen.getByText("errors,")).toBeTruthy();
  for (const path of ["a.c", "a.sh", "a.txt"]) {
    rerender(bar(path));
    expect(screen.queryByText("errors,"), path).toBeNull();
  }
  rerender(bar("a.ts", "github://ada/shop"));
  expect(screen.queryByText("errors,")).toBeNull();
  rerender(bar("a.py"));
  await screen.findByText("Python: not trusted");
  expect(screen.queryByText("errors,")).toBeNull();
});

test("a yes to the question about the folder is remembered", async () => {
  render(bar("a.py"));
  fireEvent.click(await screen.findByText("Python: not trusted"));
  await expect.poll(() => questions.get().length).toBe(1);
  questions.get()[0]?.answer(true);
  await expect.poll(() => isTrustedRoot("/work/shop")).toBe(true);
});
