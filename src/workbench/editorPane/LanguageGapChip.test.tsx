// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { questions } from "../../app/notices/notices.ts";
import { isTrustedRoot } from "../../services/workspace/folderTrust.ts";
import { LanguageGapChip } from "./LanguageGapChip.tsx";

afterEach(cleanup);

test("a yes to the question about the folder is remembered", async () => {
  render(<LanguageGapChip language="python" root="/work/shop" />);
  fireEvent.click(await screen.findByText("Python: folder not trusted"));
  await expect.poll(() => questions.get().length).toBe(1);
  questions.get()[0]?.answer(true);
  await expect.poll(() => isTrustedRoot("/work/shop")).toBe(true);
});
