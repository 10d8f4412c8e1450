// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { toasts } from "./notices/notices.ts";
import { useSavedRecord } from "./useSavedRecord.ts";

test("quick changes don't take each other back, and a failed one stays in sight", async () => {
  const loaded = { target: 8, portal: false, saved: 0 };
  const sent: (typeof loaded)[] = [];
  // Each save waits for a promise that the test settles by hand, so changes can be made while one
  // is on its way.
  const replies: PromiseWithResolvers<typeof loaded>[] = [];
  const reads: (typeof loaded)[] = [];
  const { result } = renderHook(() => {
    // State takes the place of the query, so that a `put` is seen in the next `data`.
    const [data, setData] = useState(loaded);
    const put = (next: typeof loaded) => setData(next);
    return useSavedRecord("desk", { data, put }, (record, read) => {
      sent.push(record);
      reads.push(read);
      replies.push(Promise.withResolvers());
      return replies.at(-1)?.promise ?? Promise.reject();
    });
  });
  act(() => result.current.change((record) => ({ ...record, target: 4 })));
  act(() => result.current.change((record) => ({ ...record, portal: true })));
  expect(result.current.record).toEqual({ target: 4, portal: true, saved: 0 });
  // The second change finds a save running and is only kept; the loop of that save sends it
  // afterwards.
  expect(sent).toHaveLength(1);
  // The first answer doesn't know of the second change, which knows nothing of what others did meanwhile.
  await act(async () => replies[0]?.resolve({ ...loaded, target: 4, saved: 1 }));
  expect(sent[1]).toMatchObject({ target: 4, portal: true });
  // The base of the second save is the record sent first, with `saved: 0`, and not the reply with
  // `saved: 1`. That way the server can still tell what others have changed.
  expect(reads[1]).toEqual(sent[0]);
  await act(async () => replies[1]?.resolve({ target: 4, portal: true, saved: 2 }));
  // Nothing newer was waiting, so the reply was put and the draft ended: `saved: 2` comes from the
  // loaded data.
  expect(result.current).toMatchObject({ record: { target: 4, portal: true, saved: 2 }, error: null });

  act(() => result.current.change((record) => ({ ...record, target: 1 })));
  await act(async () => replies[2]?.reject(new Error("Too short.")));
  // The failed record stays as the draft and is shown before the loaded one, which still has
  // target 4. The loop ends, since the same record isn't sent twice in a row.
  expect(result.current).toMatchObject({ record: { target: 1 }, error: "Too short." });
});

test("whoever has left the page hears of a change that wasn't saved", async () => {
  const answer = Promise.withResolvers<{ target: number }>();
  // Made outside the hook, so each draw gets the same data. After `unmount` the failure can only
  // be seen as a toast.
  const query = { data: { target: 8 }, put: () => {} };
  const { result, unmount } = renderHook(() => useSavedRecord("left desk", query, () => answer.promise));
  act(() => result.current.change(() => ({ target: 4 })));
  unmount();
  await act(async () => answer.reject(new Error("No answer.")));
  expect(toasts.get()).toMatchObject([{ text: "No answer." }]);
});

test("what couldn't be saved is there again with the page, and is tried again", async () => {
  const query = { data: { domain: "", target: 8 }, put: vi.fn() };
  const save = vi.fn(async () => Promise.reject<typeof query.data>(new Error("No such domain.")));
  const open = () => renderHook(() => useSavedRecord("closed desk", query, save));
  const first = open();
  act(() => first.result.current.change((record) => ({ ...record, domain: "nowhere" })));
  // Made while the first save is pending. That save fails, and the loop then sends the record with
  // both changes, which fails too and stays behind as the draft.
  await act(async () => first.result.current.change((record) => ({ ...record, target: 4 })));
  first.unmount();

  // Mounting starts a save of what was left behind, without any change from the user.
  const second = open();
  expect(second.result.current.record).toEqual({ domain: "nowhere", target: 4 });
  // Lets the rejection of that save arrive before the error is looked at.
  await act(async () => {});
  expect(second.result.current.error).toBe("No such domain.");
  const saved = { domain: "example.com", target: 4 };
  save.mockResolvedValue(saved);
  await act(async () => second.result.current.change((record) => ({ ...record, domain: "example.com" })));
  // The base is still the data from before the first change: it is carried along through each
  // failed save and the reopening.
  expect(save).toHaveBeenLastCalledWith(saved, query.data);
  expect(query.put).toHaveBeenCalledWith(saved);
  // `put` is a mock that changes nothing, so seeing the loaded data again proves that the draft is
  // gone.
  expect(second.result.current).toMatchObject({ record: query.data, error: null });
});
