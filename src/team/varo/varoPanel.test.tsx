// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { cleanup, render, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SERVER_AWAY } from "../../lib/serverAway.ts";
import type { VaroStatus } from "../../lib/varo/records.ts";
import { saveDeviceModelSettings } from "../../services/localModels/index.ts";
import { splitCitations } from "./ask/citations.ts";
import { VaroPanel } from "./VaroPanel.tsx";

// jsdom doesn't implement this method, so a component that calls it would throw.
Element.prototype.scrollIntoView = () => {};

/**
 * Builds the body of an event stream: one "data:" block for each event, then the closing [DONE].
 * One delta event thus gives two blocks, each followed by an empty line.
 */
const frames = (...events: object[]) =>
  [...events.map((event) => JSON.stringify(event)), "[DONE]"].map((data) => `data: ${data}\n\n`).join("");

/** What the cloud was asked, and what it says. */
let asked: { question: string; history: object[] }[];
/**
 * Called when a question arrives, so a test can change the answer between two questions.
 */
let answerTo: (question: string) => string;
/**
 * A function rather than a value, so that a test can throw from it and make the request fail.
 */
let status: () => VaroStatus;
beforeEach(() => {
  asked = [];
  status = () => ({});
  // Stands in for the cloud by the end of the address. Any other request fails the way a browser's
  // fetch does without a network.
  vi.stubGlobal("fetch", async (url: string, init: RequestInit = {}) => {
    if (url.endsWith("/v1/varo/status")) return Response.json(status());
    if (url.endsWith("/v1/varo/ask")) {
      const body = JSON.parse(String(init.body));
      // Recorded before the answer is made, so a question counts as asked even if its answer
      // fails.
      asked.push(body);
      return new Response(answerTo(body.question));
    }
    // The same action comes back with its status changed from "pending" to "done".
    if (url.endsWith("/confirm")) return Response.json({ ...ACTION, status: "done" });
    throw new TypeError("Failed to fetch");
  });
});
afterEach(() => {
  cleanup();
  // Turns the local model off again, so that the setting doesn't reach the next test.
  saveDeviceModelSettings({ enabled: false, base: "", model: "" });
  vi.unstubAllGlobals();
});

/**
 * A new client each time, so no status cached by an earlier test is used.
 */
const openPanel = () =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <VaroPanel />
    </QueryClientProvider>,
  );

const ACTION = { id: "a", kind: "run_task", summary: "Hand Mia the task", status: "pending" };
/**
 * The number 1 is what "[1]" in the answer below refers to.
 */
const SOURCES = [{ n: 1, title: "Refunds", snippet: "30 days" }];

const ask = async (question: string) => {
  const field = await screen.findByRole<HTMLTextAreaElement>("textbox", { name: "Ask VARO" });
  // Typing into a disabled field does nothing, so this waits until the panel takes a question.
  await waitFor(() => expect(field.disabled).toBe(false));
  await userEvent.type(field, `${question}{Enter}`);
};

test("an answer names its sources, a failure keeps what was written, and both are told with the next question", async () => {
  // The stream breaks off with an error after some text has come. That text must stay, beside the
  // notice.
  answerTo = () =>
    frames({ kind: "sources", sources: SOURCES }, { delta: "30 days [1]." }, { kind: "error" });
  openPanel();
  expect(document.activeElement).toBe(screen.getByRole("textbox", { name: "Ask VARO" }));
  await ask("How long?");
  await screen.findByText("VARO couldn't answer.");
  await userEvent.click(screen.getByRole("button", { name: "Source 1" }));
  expect(
    screen.getByRole("list", { name: "Sources" }).querySelector("[aria-current]")?.textContent,
  ).toContain("1. Refunds");
  answerTo = () => frames({ delta: "I can." }, { kind: "action", action: ACTION });
  await ask("Ask Mia");
  await userEvent.click(await screen.findByRole("button", { name: "Do it" }));
  await screen.findByText("Done: the task is in RUN.");
  // The second request carries the first exchange, including the partial answer, but neither the
  // error notice nor the new question.
  expect(asked[1]?.history).toEqual([
    { role: "user", content: "How long?" },
    { role: "assistant", content: "30 days [1]." },
  ]);
});

// Tries twice: first the status can't be loaded, then it demands a local model while none is
// chosen. Neither question may reach the cloud.
test("no question leaves the computer against the word of the workspace, or before it is known", async () => {
  status = () => {
    throw new TypeError("Failed to fetch");
  };
  answerTo = () => frames({ delta: "From the cloud." });
  openPanel();
  await ask("First?");
  await screen.findByText(SERVER_AWAY);
  // Takes effect with "Ask again", which has to fetch the status anew.
  status = () => ({ device: "required" });
  await userEvent.click(screen.getByRole("button", { name: "Ask again" }));
  await screen.findByText("Choose a local model in VARO's device settings first.");
  expect(asked).toEqual([]);
  // With "required", the user can't change the choice.
  expect(screen.getByRole<HTMLInputElement>("checkbox", { name: /On this device/ }).disabled).toBe(true);
});

// Markers side by side leave no empty text between them. Three digits, a letter or a space inside
// the brackets make it plain text.
test.each([
  ["Both [1][2].", [{ text: "Both " }, { cite: 1 }, { cite: 2 }, { text: "." }]],
  ["[3]", [{ cite: 3 }]],
  ["[123] [a] [ 1]", [{ text: "[123] [a] [ 1]" }]],
])("%s", (answer, parts) => expect(splitCitations(answer)).toEqual(parts));
