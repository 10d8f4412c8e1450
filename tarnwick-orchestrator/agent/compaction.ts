import { charactersOf, textTokens } from "../../src/lib/modelChat/textTokens.ts";
import { IMAGE_TOKENS } from "../../src/lib/modelChat/usage.ts";
import { beginsCall } from "../../src/lib/modelChat/writtenCalls.ts";
import type { EventImage } from "../../src/lib/sessionEvents.ts";
import { fitTogether, shorten } from "../../src/lib/shorten.ts";
import { type Message, messageText, messageTokens, userMessage } from "../model/conversation.ts";
import { asNext, type Entry, type HistoryState } from "./history.ts";
import { transcript } from "./transcript.ts";

const INSTRUCTIONS = `The conversation between a user and a software agent below is about to be shortened. Write what the agent needs to go on without it: every request and wish of the user that still holds, decisions with their reasons, what was changed in which files, what was proven and how, what failed and why, and the exact next step. Name files, commands and identifiers literally. Write only that.`;
const ONCE_MORE =
  "Your last attempt was empty, too long, no summary, or didn't come to its end. Call no tools. Write at most 400 words.";

/** Share of the window that the latest messages may keep. */
const KEPT_SHARE = 0.25;
/** Share of the window for the user's own words. They are cut only when they wouldn't leave room for any work. */
const WORDS_SHARE = 0.25;
const IMAGES_SHARE = 0.15;
/** Commands may change hundreds of files. */
const FILES_SHARE = 0.05;
const UNSEEN_SHARE = 0.3;
const TOO_LARGE = "\n\n(This was too long for your context. Ask for a smaller part of it.)";
const SUMMARY_ATTEMPTS = 3;
/** Share of the window that a summary may take; a longer one is mostly a model that found no end. */
const SUMMARY_SHARE = 0.2;
/** Some models go on with the conversation instead of summing it up. */
const GOES_ON = /^\s*\[(call|result|agent|user)\] /;

/** Steps whose results stay as they are. */
const FRESH_STEPS = 20;
const LEFT_OF_RESULT = 300;
/** What must be free again, so that the next time is far: each time the server has to read everything anew. */
const LIGHT_SHARE = 0.6;

/** The first message that is kept. Results of tools must stay with the calls that caused them. */
function findCut(messages: readonly Message[], budget: number): number {
  let kept = 0;
  let cut = messages.length;
  for (let index = messages.length - 1; index > 0; index--) {
    const message = messages[index] as Message;
    kept += messageTokens(message);
    if (kept > budget) break;
    if (message.role !== "tool") cut = index;
  }
  return cut;
}

/** What the user has shown belongs to the user's words; the latest stay as far as there is room. */
function shownImages(older: readonly Entry[], window: number): EventImage[] {
  const urls = older.flatMap(({ said, content }) =>
    said && Array.isArray(content)
      ? content.flatMap((part) => (part.type === "image_url" ? [part.image_url.url] : []))
      : [],
  );
  const most = Math.floor((window * IMAGES_SHARE) / IMAGE_TOKENS);
  return urls.slice(Math.max(0, urls.length - most)).flatMap((url) => {
    const [, media_type = "", data = ""] = /^data:([^;]+);base64,(.*)$/s.exec(url) ?? [];
    return data ? [{ media_type, data }] : [];
  });
}

export interface Shortened {
  entries: Entry[];
  /** From here on the entries are what they were. */
  intactFrom: number;
}

/** Old results without most of their text; null when that makes too little room. */
export function shedResults(entries: readonly Entry[], tokens: number, window: number): Shortened | null {
  const steps = entries.flatMap((entry, index) =>
    entry.role === "assistant" && entry.tool_calls?.length ? [index] : [],
  );
  const intactFrom = steps.at(-FRESH_STEPS) ?? 0;
  let freed = 0;
  const lighter = entries.map((entry, index): Entry => {
    if (index >= intactFrom || entry.role !== "tool" || entry.said) return entry;
    const text = { ...entry, content: shorten(String(entry.content), LEFT_OF_RESULT) };
    freed += messageTokens(entry) - messageTokens(text);
    return text;
  });
  return tokens - freed <= window * LIGHT_SHARE ? { entries: lighter, intactFrom } : null;
}

const list = (lines: readonly string[]): string => lines.map((line) => `- ${line}`).join("\n");

/** What must not depend on how well a model sums up. */
function certainties(older: readonly Entry[], { tasks, changed }: HistoryState, window: number): string[] {
  const said = older.flatMap((entry) => entry.said ?? []);
  const words = fitTogether(said, charactersOf(said.join("\n"), window * WORDS_SHARE));
  const files = list(changed);
  const section = (title: string, text: string) => (text ? [`${title}\n${text}`] : []);
  return [
    ...section(
      "What the user said until then, word for word, the oldest first:",
      words.map((text) => `<said>\n${text}\n</said>`).join("\n"),
    ),
    ...section("Your tasks:", list(tasks.map(({ title, status }) => `${title} (${status})`))),
    ...section("Files that you changed:", shorten(files, charactersOf(files, window * FILES_SHARE))),
  ];
}

/** `summarise` asks the model; it gives "" for an answer that is none. */
async function summaryOf(
  older: readonly Entry[],
  window: number,
  summarise: (prompt: string) => Promise<string>,
): Promise<string> {
  const text = transcript(older);
  // With room for the instructions and the answer.
  const shown = transcript(older, charactersOf(text, window * 0.6));
  const prompt = `${INSTRUCTIONS}\n\n<conversation>\n${shown}\n</conversation>`;
  for (let attempt = 1; attempt <= SUMMARY_ATTEMPTS; attempt++) {
    const summary = await summarise(attempt === 1 ? prompt : `${prompt}\n\n${ONCE_MORE}`);
    const isOne = summary.trim() && !GOES_ON.test(summary) && !beginsCall(summary.trim());
    if (isOne && textTokens(summary) <= window * SUMMARY_SHARE)
      return `What happened, summed up:\n${summary.trim()}`;
  }
  return `What happened, in extracts:\n${transcript(older, charactersOf(text, window * 0.1))}`;
}

/**
 * The results that the model has asked for and not seen yet, with their calls: without them it would only ask again.
 * They are cut when the window can't hold them. Null when nothing waits for the model's eyes.
 */
function unseenStep(entries: readonly Entry[], window: number): { from: number; step: Entry[] } | null {
  const from = entries.findLastIndex(({ role }) => role !== "tool");
  const call = entries[from];
  const budget = window * UNSEEN_SHARE;
  if (!call || from === entries.length - 1 || messageTokens(call) > budget) return null;
  const results = entries.slice(from + 1);
  const whole = results.map(messageText);
  const texts = fitTogether(whole, charactersOf(whole.join("\n"), budget));
  if (texts.every((text, index) => text === whole[index])) return { from, step: entries.slice(from) };
  const cut = results.map((entry, index): Entry => {
    const text = texts[index] ?? "";
    return { ...entry, content: text === whole[index] ? text : text + TOO_LARGE } as Entry;
  });
  // Another record than before: what the step has shown of files isn't all there.
  return { from, step: [{ ...call }, ...cut] };
}

/** The conversation with its older part replaced by what counts of it. */
export async function compactConversation(
  state: HistoryState,
  window: number,
  summarise: (prompt: string) => Promise<string>,
): Promise<Shortened> {
  const { entries } = state;
  const unseen = unseenStep(entries, window);
  const recent = findCut(entries, window * KEPT_SHARE);
  const cut = Math.min(recent, unseen?.from ?? recent);
  const latest = unseen && cut === unseen.from ? unseen.step : entries.slice(cut);
  const older = entries.slice(0, cut);
  const opening: Entry = {
    ...userMessage(
      [
        "The earlier part of this conversation was shortened to this. Go on from it.",
        ...certainties(older, state, window),
        await summaryOf(older, window, summarise),
      ].join("\n\n"),
      shownImages(older, window),
    ),
    said: older.flatMap((entry) => entry.said ?? []),
  };
  const [next, ...others] = latest;
  const kept = next ? [...(next.role === "user" ? asNext([opening], next) : [next]), ...others] : [];
  return { entries: [opening, ...kept], intactFrom: 1 };
}
