/*
 * Plays a page that ends with messages underway, and checks what the next page finds in the draft.
 */
import { beforeEach, expect, test, vi } from "vitest";

/** What a page has in its memory ends with it. */
async function openPage() {
  // Fresh modules forget which messages are being sent, while localStorage stays, just as after a
  // reload.
  vi.resetModules();
  const underway = await import("./underway.ts");
  const { getDraft, setDraft } = await import("../../../services/drafts.ts");
  return { ...underway, getDraft, setDraft };
}
const message = (text: string, attached: string[] = []) => ({ text, images: [], attached });
/**
 * It never settles, so the clean-up after sending doesn't run and the message stays stored.
 */
const never = () => new Promise<void>(() => {});

beforeEach(() => localStorage.clear());

test("what a page couldn't send any more stands before what was being written", async () => {
  const page = await openPage();
  await page.keepUntilSent("a", message("sent"), async () => {});
  void page.keepUntilSent("a", message("first @branch", ["lamp.ts"]), never);
  void page.keepUntilSent("a", message("second"), never);
  void page.keepUntilSent("b", message("to another"), never);
  page.setDraft("a", "half a sent");
  page.setDraft(page.filesOf("a"), ["bulb.ts"]);
  // Another conversation was shown meanwhile.
  page.takeBackUnsent("a");
  expect(page.getDraft("a")).toBe("half a sent");

  // The second round shows that messages taken back once aren't put in front of the draft again.
  for (let reload = 0; reload < 2; reload++) {
    const next = await openPage();
    next.takeBackUnsent("a");
    expect(next.getDraft("a")).toBe("first @branch\n\nsecond\n\nhalf a sent");
    expect(next.getDraft(next.filesOf("a"))).toEqual(["lamp.ts", "bulb.ts"]);
  }
});
