/*
 * Follows two people who sign in by turns in one window, with the real store, storage and prompt
 * history. Each call of chatStore() compares the account with the one before and divides the chats
 * anew, so titles() alone is enough to bring the change about.
 */
import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { signOut, updateAccount } from "../../../services/account.ts";
import { loadPromptHistory, pushPromptHistory } from "../../../services/promptHistory.ts";
import { newChat } from "../records/chatRecord.ts";
import { loadChats } from "../records/chatStorage.ts";
import { startChat } from "../turns/turns.ts";
import { chatStore } from "./useChat.ts";

const signIn = (name: string) => updateAccount({ email: `${name}@example.com`, accessToken: name });
const titles = () =>
  chatStore()
    .get()
    .chats.map(({ title }) => title);
const prompts = () => loadPromptHistory("composer").map(({ text }) => text);

test("whoever signs in next sees no chats and prompts of others, and each finds their own again", async () => {
  const older = { ...newChat("m"), title: "From an earlier version" };
  // Has no writer, and must be stored before the first chatStore() call, which reads the storage.
  // The first to sign in, Ada, becomes its writer.
  localStorage.setItem("tarnwick.chats.v1", JSON.stringify([older]));
  localStorage.setItem("tw.history.composer:none", JSON.stringify(["old prompt"]));
  signIn("ada");
  startChat(chatStore(), { ...newChat("m"), title: "Ada's salary" });
  pushPromptHistory("composer", loadPromptHistory("composer"), { text: "Ada's prompt" });
  signOut();

  signIn("bob");
  expect(titles()).toEqual([]);
  expect(prompts()).toEqual([]);
  startChat(chatStore(), { ...newChat("m"), title: "Bob's" });
  // Polled because the store saves with a delay after a change.
  await expect.poll(() => loadChats().map(({ writer }) => writer)).toContain("bob@example.com");
  // Bob's chat and both of Ada's: those of others are hidden from him but saved along with his
  // own.
  expect(loadChats()).toHaveLength(3);
  signOut();

  signIn("ada");
  expect(titles()).toEqual(["Ada's salary", "From an earlier version"]);
  expect(prompts()).toEqual(["old prompt", "Ada's prompt"]);
});
