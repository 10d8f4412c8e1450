/*
 * Checks the life of drafts from opening to sending, against a fake bridge whose answers the tests
 * give by hand. `beforeEach` empties the storage and installs that bridge; `loadDrafts` then loads
 * the module anew, so a second call within a test plays a restart over the same storage. The fake
 * `send` notes the mail and leaves its promise open until `answer` settles it, which lets a test
 * act while a sending is under way.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { MailSent } from "../../../lib/bridgeTypes.ts";
import type { MailDraft } from "../backend.ts";

/**
 * Shared by the tests, so they spread it into changed copies and never write to it.
 */
const draft: MailDraft = { account: "a1", to: "ann@example.com", cc: "", subject: "Plan", text: "" };
let sent: MailDraft[];
/** Settles the sending that is under way. */
let answer: { resolve(sent: MailSent): void; reject(error: Error): void };

beforeEach(() => {
  // Must come before the module is loaded, as the store takes up what it finds there.
  localStorage.clear();
  sent = [];
  const send = (mail: MailDraft) => {
    sent.push(mail);
    return new Promise<MailSent>((resolve, reject) => {
      // Holds the latest call alone: a second sending replaces the handles of the first, which
      // can't be settled after that.
      answer = { resolve, reject };
    });
  };
  vi.stubGlobal("tarnwick", { mail: { send } });
});

/** As after the window has loaded anew. */
async function loadDrafts() {
  // Without the reset, the import would return the module already loaded, with its list still in
  // memory, and no test could see what was read from storage.
  vi.resetModules();
  return import("./drafts.ts");
}

it("sends a draft once, however often it is asked to, and keeps it until it is out", async () => {
  const drafts = await loadDrafts();
  drafts.openDraft(draft, null);
  const id = drafts.getOpenDraft()?.id ?? "";
  // The first call marks the draft as sending before its first await, so the second finds the
  // mark, answers null and never reaches the bridge.
  const presses = [drafts.sendDraft(id, "a2"), drafts.sendDraft(id, "a2")];
  // Comes during the sending and is ignored: the draft compared below still has its empty text.
  drafts.changeDraft(id, (now) => ({ ...now, text: "too late" }));
  // The wrapping that Electron puts around a failed remote call must not reach the user; just the
  // last part is expected in the draft's error.
  answer.reject(new Error("Error invoking remote method 'mail:send': Error: No such recipient"));
  expect(await Promise.all(presses)).toEqual([null, null]);
  // One mail for two presses. It carries the account given to `sendDraft`, a2, although the draft
  // itself says a1.
  expect(sent).toEqual([{ ...draft, account: "a2", id: expect.any(String) }]);
  expect(drafts.getOpenDraft()).toMatchObject({ draft, sending: false, error: "No such recipient" });

  const again = drafts.sendDraft(id, "a2");
  answer.resolve({ ok: true });
  expect(await again).toEqual({ ok: true });
  expect(drafts.getOpenDraft()).toBeNull();
  // The draft is gone after its success, so its id finds nothing and the count of mails stays at
  // two.
  expect(await drafts.sendDraft(id, "a2")).toBeNull();
  expect(sent).toHaveLength(2);
  // The same words keep the same id on the second attempt, since the failure left `mailId` with
  // the draft.
  expect(sent[1]).toEqual(sent[0]);
});

it("those whom the server refused get a draft of their own", async () => {
  const { openDraft, getOpenDraft, sendDraft } = await loadDrafts();
  openDraft({ ...draft, to: "a@x.com, gone@x.com", cc: "b@x.com" }, null);
  // Not awaited yet, as the promise settles only through `answer`. The fake `send` has already run
  // when this line returns, so `answer` belongs to this mail.
  const sending = sendDraft(getOpenDraft()?.id ?? "", "a1");
  answer.resolve({ ok: true, refused: [{ address: "gone@x.com", reason: "550 no such user" }] });
  await sending;
  expect(getOpenDraft()).toMatchObject({
    draft: { to: "gone@x.com", cc: "", text: draft.text },
    error: expect.stringContaining("550 no such user"),
  });
});

it("changed words are another mail", async () => {
  const { openDraft, getOpenDraft, changeDraft, sendDraft } = await loadDrafts();
  openDraft(draft, null);
  const id = getOpenDraft()?.id ?? "";
  const attempt = sendDraft(id, "a1");
  answer.reject(new Error("The connection broke"));
  await attempt;
  // Changing the words clears `mailId`, so the next attempt makes a new one.
  changeDraft(id, (now) => ({ ...now, text: "More" }));
  void sendDraft(id, "a1");
  expect(sent[1]?.id).not.toBe(sent[0]?.id);
});

it("keeps what was written over a restart, and warns when that cut a sending short", async () => {
  const before = await loadDrafts();
  before.openDraft(draft, null);
  const id = before.getOpenDraft()?.id ?? "";
  before.changeDraft(id, (now) => ({ ...now, text: "Half a sentence" }));
  // Left unanswered on purpose: the stored draft still says `sending`, which the reload turns into
  // the warning.
  void before.sendDraft(id, "a1");
  const after = await loadDrafts();
  expect(after.getOpenDraft()).toMatchObject({ draft: { text: "Half a sentence" }, sending: false });
  expect(after.getOpenDraft()?.error).toContain("may be out already");
});

it("whoever signs in next doesn't see what was written", async () => {
  const signIn = (email: string) => localStorage.setItem("tarnwick.account", JSON.stringify({ email }));
  signIn("ada@example.com");
  const drafts = await loadDrafts();
  drafts.openDraft(draft, null);
  drafts.changeDraft(drafts.getOpenDraft()?.id ?? "", (now) => ({ ...now, text: "Between us" }));
  signIn("bob@example.com");
  expect(drafts.getOpenDraft()).toBeNull();
  drafts.openDraft(draft, null);
  // The store holds two drafts, Ada's and Bob's, but only Bob's counts for him, and the one that
  // is open isn't waiting.
  expect(drafts.countWaitingDrafts()).toBe(0);
  signIn("ada@example.com");
  expect(drafts.getOpenDraft()?.draft.text).toBe("Between us");
});

it("a new draft waits for nobody, and the one before it comes back", async () => {
  const { openDraft, getOpenDraft, changeDraft, discardDraft } = await loadDrafts();
  openDraft({ ...draft, subject: "first" }, null);
  changeDraft(getOpenDraft()?.id ?? "", (now) => ({ ...now, text: "words" }));
  openDraft({ ...draft, subject: "untouched" }, null);
  // Opening this drops "untouched", in which nobody wrote, and keeps "first", which has words.
  // Discarding "last" therefore uncovers "first".
  openDraft({ ...draft, subject: "last" }, null);
  discardDraft(getOpenDraft()?.id ?? "");
  expect(getOpenDraft()?.draft).toMatchObject({ subject: "first", text: "words" });
});
