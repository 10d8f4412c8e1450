import { expect, test, vi } from "vitest";
import { createPageQuestions, type PageQuestion } from "./pageDialogs.ts";

const question: PageQuestion = { kind: "confirm", message: "Sell it?", value: "" };
const stays = (page: object) => ({ mark: "a", pageNow: () => page, isLeaving: () => false });

test("what a page sends instead of a question keeps nobody from asking", async () => {
  const { ask } = createPageQuestions(async () => ({ button: 0, text: "" }));
  const page = {};
  // Null fails as soon as its kind is read, the empty object for want of a message. The queue goes
  // on from a promise that swallows both errors.
  const broken = [ask("a", null as never, stays(page)), ask("a", {} as never, stays(page))];
  expect((await Promise.allSettled(broken)).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  expect(await ask("a", question, stays(page))).toBe(true);
});

test("a page asks until it is told to stop, and nothing once it has gone", async () => {
  // Presses the last button: Cancel at first, then the stop button, which is added from a page's
  // second question on.
  const show = vi.fn(async ({ buttons }: { buttons: string[] }) => ({
    button: buttons.length - 1,
    text: "",
  }));
  const { ask } = createPageQuestions(show);
  const page = {};
  expect(await ask("a", question, stays(page))).toBe(false);
  expect(await ask("a", question, stays(page))).toBe(false);
  // Silenced by now, so it gets a prompt's null without being shown.
  expect(await ask("a", { ...question, kind: "prompt" }, stays(page))).toBe(null);
  expect(show.mock.calls.map(([{ buttons }]) => buttons.length)).toEqual([2, 3]);
  let shown: object = {};
  const late = ask("b", question, { mark: "b", pageNow: () => shown, isLeaving: () => false });
  // The question is put only after a promise turn, and by then another page stands in the frame.
  shown = {};
  expect(await late).toBe(false);
  expect(show).toHaveBeenCalledTimes(2);
});

test("whoever presses twice is asked once before a page goes, also one that was told to stop", async () => {
  const show = vi.fn(async ({ buttons }: { buttons: string[] }) => ({
    button: buttons.length - 1,
    text: "",
  }));
  const { ask } = createPageQuestions(show);
  const page = {};
  for (const _ of [1, 2]) await ask("a", question, stays(page));
  // The shell's own question ignores the silencing. Its last button, index 1, is "Leave" and
  // counts as yes.
  const leave = () => ask("a", { ...question, kind: "leave" }, stays(page));
  expect(await Promise.all([leave(), leave()])).toEqual([true, true]);
  expect(show).toHaveBeenCalledTimes(3);
  // The shared answer is forgotten once given, so a later press asks anew.
  expect(await leave()).toBe(true);
  expect(show).toHaveBeenCalledTimes(4);
});

test("only a question that the user sees keeps its page waiting", async () => {
  const answer = Promise.withResolvers<{ button: number; text: string }>();
  const show = vi.fn(() => answer.promise);
  const { ask, isAsking } = createPageQuestions(show);
  const page = {};
  const seen = ask("a", question, stays(page));
  await vi.waitFor(() => expect(show).toHaveBeenCalled());
  expect(isAsking()).toBe(true);
  answer.resolve({ button: 0, text: "" });
  await seen;
  // Index 2 is the stop button, since the second question has three.
  show.mockResolvedValue({ button: 2, text: "" });
  await ask("a", question, stays(page));
  const silenced = ask("a", question, stays(page));
  expect(isAsking()).toBe(false);
  await silenced;
  expect(show).toHaveBeenCalledTimes(2);
});

test.each(["closed", "led elsewhere"])("an open question goes with its page when that is %s", async (way) => {
  const show = vi.fn(
    (_options: unknown, signal?: AbortSignal) =>
      new Promise<{ button: number; text: string }>((resolve) =>
        signal?.addEventListener("abort", () => resolve({ button: -1, text: "" })),
      ),
  );
  const { ask } = createPageQuestions(show);
  let shown: object | undefined = {};
  let isLeaving = false;
  const state = { mark: "a", pageNow: () => shown, isLeaving: () => isLeaving };
  const asked = ask("a", question, state);
  await vi.waitFor(() => expect(show).toHaveBeenCalled());
  if (way === "closed") shown = undefined;
  else isLeaving = true;
  expect(await asked).toBe(false);
  // Nor does it ask anything more on its way out.
  expect(await ask("a", question, state)).toBe(false);
  // A closed page has no object to ask for; one led elsewhere is remembered as left while still
  // leaving.
  expect(show).toHaveBeenCalledTimes(1);
});
