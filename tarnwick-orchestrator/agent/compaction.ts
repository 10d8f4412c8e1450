import { charactersOf, textTokens } from "../../src/lib/modelChat/textTokens.ts";
import { IMAGE_TOKENS } from "../../src/lib/modelChat/usage.ts";
import { beginsCall } from "../../src/lib/modelChat/writtenCalls.ts";
import type { EventImage } from "../../src/lib/sessionEvents.ts";
import { fitTogether, shorten } from "../../src/lib/shorten.ts";
import { type Message, messageText, messageTokens, userMessage } from "../model/conversation.ts";
import { asNext, type Entry, type HistoryState } from "./history.ts";
import type { Cut, LongTexts } from "./longTexts.ts";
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
const SUMMARY_ATTEMPTS = 3;
/** Share of the window that a summary may take; a longer one is mostly a model that found no end. */
const SUMMARY_SHARE = 0.2;
/** Some models go on with the conversation instead of summing it up. */
const GOES_ON = /^\s*\[(call|result|agent|user)\] /;

/** A text that alone takes so much of the window is cut before anything else is. */
const LONG_SHARE = 0.25;
const LEFT_OF_LONG = 0.2;
/** Steps whose results stay as they are: the agent works by them. */
const FRESH_STEPS = 20;
const LEFT_OF_RESULT = 300;
/** What must be free again, so that the next time is far: each time the server has to read everything anew. */
const LIGHT_SHARE = 0.6;

/** What every shortened conversation begins with. */
const OPENING = "The earlier part of this conversation was shortened to this. Go on from it.";

/**
 * The first message that is kept, at most the newest. Results of tools must stay with the calls that caused them.
 */
function findCut(messages: readonly Message[], budget: number): number {
  let kept = 0;
  let cut = messages.at(-1)?.role === "tool" ? messages.length : messages.length - 1;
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

const withText = (entry: Entry, text: string): Entry =>
  ({
    ...entry,
    content: Array.isArray(entry.content)
      ? [{ type: "text", text }, ...entry.content.filter(({ type }) => type !== "text")]
      : text,
  }) as Entry;

/** Cuts texts to the limit that is given for them. Steps whose results were cut are new records, too. */
export function cutTo(
  entries: readonly Entry[],
  limitOf: (entry: Entry, index: number) => number,
  cut: Cut,
): Entry[] {
  const lighter = entries.map((entry, index) => {
    const text = messageText(entry);
    const limit = limitOf(entry, index);
    return text.length > limit ? withText(entry, cut(text, limit)) : entry;
  });
  let step = -1;
  for (const [index, entry] of lighter.entries()) {
    if (entry.role !== "tool") step = index;
    else if (entry !== entries[index] && lighter[step] === entries[step])
      lighter[step] = { ...entries[step] } as Entry;
  }
  return lighter;
}

/**
 * The conversation without most of its longest texts and, if that makes too little room, of its old results. `isEnough`:
 * nothing has to be summed up.
 */
export function cutTexts(
  entries: readonly Entry[],
  tokens: number,
  window: number,
  cut: Cut,
): { entries: Entry[]; isEnough: boolean } {
  const size = (all: readonly Entry[]) => all.reduce((sum, entry) => sum + messageTokens(entry), 0);
  const others = tokens - size(entries);
  const isLight = (all: readonly Entry[]) => others + size(all) <= window * LIGHT_SHARE;
  const limitOfLong = (entry: Entry) => {
    const text = messageText(entry);
    const isLong = textTokens(text) > window * LONG_SHARE && !text.startsWith(OPENING);
    return isLong ? charactersOf(text, window * LEFT_OF_LONG) : Number.POSITIVE_INFINITY;
  };
  const shorter = cutTo(entries, limitOfLong, cut);
  if (isLight(shorter)) return { entries: shorter, isEnough: true };

  const steps = entries.flatMap((entry, index) =>
    entry.role === "assistant" && entry.tool_calls?.length ? [index] : [],
  );
  const freshFrom = steps.at(-FRESH_STEPS) ?? 0;
  const limitOfOld = (entry: Entry, index: number) =>
    index < freshFrom && entry.role === "tool" && !entry.said ? LEFT_OF_RESULT : Number.POSITIVE_INFINITY;
  // Files are written only for what is really left out.
  if (!isLight(cutTo(shorter, limitOfOld, shorten))) return { entries: shorter, isEnough: false };
  return { entries: cutTo(shorter, limitOfOld, cut), isEnough: true };
}

const list = (lines: readonly string[]): string => lines.map((line) => `- ${line}`).join("\n");

/** What must not depend on how well a model sums up. */
function certainties(
  older: readonly Entry[],
  { tasks, changed }: HistoryState,
  window: number,
  cut: Cut,
): string[] {
  const said = older.flatMap((entry) => entry.said ?? []);
  const words = fitTogether(said, charactersOf(said.join("\n"), window * WORDS_SHARE), cut);
  const files = list(changed);
  const section = (title: string, text: string) => (text ? [`${title}\n${text}`] : []);
  return [
    ...section(
      "What the user said until then, word for word, the oldest first:",
      words.map((text) => `<said>\n${text}\n</said>`).join("\n"),
    ),
    ...section("Your tasks:", list(tasks.map(({ title, status }) => `${title} (${status})`))),
    ...section("Files that you changed:", cut(files, charactersOf(files, window * FILES_SHARE))),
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
function unseenStep(
  entries: readonly Entry[],
  window: number,
  cut: Cut,
): { from: number; step: Entry[] } | null {
  const from = entries.findLastIndex(({ role }) => role !== "tool");
  const call = entries[from];
  const budget = window * UNSEEN_SHARE;
  if (!call || from === entries.length - 1 || messageTokens(call) > budget) return null;
  const results = entries.slice(from + 1);
  const whole = results.map(messageText);
  const texts = fitTogether(whole, charactersOf(whole.join("\n"), budget), cut);
  if (texts.every((text, index) => text === whole[index])) return { from, step: entries.slice(from) };
  // Another record than before: what the step has shown of files isn't all there.
  return { from, step: [{ ...call }, ...results.map((entry, index) => withText(entry, texts[index] ?? ""))] };
}

/** The conversation with its older part replaced by what counts of it, and by the name of a file that holds it. */
export async function compactConversation(
  state: HistoryState,
  window: number,
  { keep, cut }: Pick<LongTexts, "keep" | "cut">,
  summarise: (prompt: string) => Promise<string>,
): Promise<Entry[]> {
  const { entries } = state;
  const unseen = unseenStep(entries, window, cut);
  const recent = findCut(entries, window * KEPT_SHARE);
  const from = Math.min(recent, unseen?.from ?? recent);
  const latest = unseen && from === unseen.from ? unseen.step : entries.slice(from);
  const older = entries.slice(0, from);
  if (older.length === 0) return latest;
  const whole = keep(transcript(older, Number.POSITIVE_INFINITY, (text) => text));
  const opening: Entry = {
    ...userMessage(
      [
        `${OPENING} All of it lies in ${whole}: search that with grep, or read parts of it with read_file.`,
        ...certainties(older, state, window, cut),
        await summaryOf(older, window, summarise),
      ].join("\n\n"),
      shownImages(older, window),
    ),
    said: older.flatMap((entry) => entry.said ?? []),
  };
  const [next, ...others] = latest;
  const kept = next ? [...(next.role === "user" ? asNext([opening], next) : [next]), ...others] : [];
  return [opening, ...kept];
}
