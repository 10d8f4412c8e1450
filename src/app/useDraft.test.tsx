// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { useDraft, useRecordDraft } from "./useDraft.ts";

// Drafts outlive a component, so what one test has written must not be there in the next.
beforeEach(() => localStorage.clear());

/**
 * The `text` prop plays the stored record: a rerender with another text is the list being loaded
 * anew.
 */
const show = (of: string) =>
  renderHook(({ text }) => useRecordDraft(of, { text }), { initialProps: { text: "One" } });

test("a form that stays open shows what was saved, and then what others save", async () => {
  const { result, rerender } = show("rule 1");
  act(() => result.current.change({ text: "Two" }));
  await act(() => result.current.save(async () => {}));
  // The stored record is still "One" here; "Two" comes from what the hook remembers of its own
  // save.
  expect(result.current.fields).toEqual({ text: "Two" });
  // The next change begins with it, also before the list is there anew.
  act(() => result.current.change({ text: "Three" }));
  const sent: unknown[] = [];
  await act(() => result.current.save(async (...record) => void sent.push(record)));
  // The second save is based on "Two", the record saved before, and not on the stored "One".
  expect(sent).toEqual([[{ text: "Three" }, { text: "Two" }]]);
  rerender({ text: "A colleague's" });
  expect(result.current.fields).toEqual({ text: "A colleague's" });
  // Going back to "One" shows that the saved record was dropped, not just covered: otherwise
  // "Three", saved over "One", would appear again.
  rerender({ text: "One" });
  expect(result.current.fields).toEqual({ text: "One" });
});

test("what is typed while the record is being saved is the next change", async () => {
  const { result } = show("rule 2");
  act(() => result.current.change({ text: "Tw" }));
  const answer = Promise.withResolvers<void>();
  let saving: Promise<void> | undefined;
  // Both calls fall into one `act`, so "Tw" is already sent when "Two" is written.
  act(() => {
    saving = result.current.save(() => answer.promise);
    result.current.change({ text: "Two" });
  });
  answer.resolve();
  await act(async () => saving);
  expect(result.current.fields).toEqual({ text: "Two" });
  // The draft that was kept now has the sent "Tw" as its base.
  await act(() => result.current.save(async (_fields, read) => expect(read).toEqual({ text: "Tw" })));
});

test("what is typed while a form is on its way stays in it", () => {
  const { result } = renderHook(() => useDraft("request", ""));
  act(() => result.current[1]("Chairs"));
  // This writer belongs to the draw that showed "Chairs". Its end is ignored once the draft says
  // "Tables", whereas the writer of the latest draw can clear it.
  const [, endChairs] = result.current;
  act(() => result.current[1]("Tables"));
  act(() => endChairs(""));
  expect(result.current[0]).toBe("Tables");
  act(() => result.current[1](""));
  expect(result.current[0]).toBe("");
});
