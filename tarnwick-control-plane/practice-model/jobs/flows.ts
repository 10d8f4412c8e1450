/*
 * Drafts a flow as a chain of steps from a sentence. The sentence is split at commas, periods and
 * words like "then", each part looks for the offered tool that shares the most words with it, and
 * the id of the step just added becomes the input of the next. An output step closes the chain,
 * and parts without a tool are named in the note.
 */
import { FLOW_SYSTEM, type FlowStep, type OfferedTool } from "../../design/flows/buildFlow.ts";
import { readOffer } from "../../models/offerPrompt.ts";
import { isSameWord, tellingWords } from "../../shared/searchWords.ts";
import { type ModuleJob, PRACTICE_LABEL } from "./modules.ts";

/** Too common among tools for pictures to tell one from another. */
const VAGUE = new Set([
  "picture",
  "pictures",
  "image",
  "images",
  "photo",
  "photos",
  "make",
  "take",
  "put",
  "new",
]);

/** The tool whose name and summary share the most words with a part of the description. */
function toolFor(part: string, tools: readonly OfferedTool[]): OfferedTool | undefined {
  const words = tellingWords(part).filter((word) => !VAGUE.has(word));
  const hits = ({ id, label, summary }: OfferedTool) => {
    const own = tellingWords(`${id.replaceAll("_", " ")} ${label}`);
    const more = tellingWords(summary);
    const shared = (known: readonly string[]) =>
      words.filter((word) => known.some((other) => isSameWord(word, other))).length;
    // Name words weigh three: a word in both name and summary scores 4, one in the summary alone
    // 1.
    return 3 * shared(own) + shared(more);
  };
  // The sort is stable, so of equal tools the one offered first wins; copying spares the caller's
  // list.
  const best = [...tools].sort((a, b) => hits(b) - hits(a))[0];
  return best && hits(best) > 0 ? best : undefined;
}

/** A chain: each part of the sentence is one tool, which gets what the one before it made. */
function draft(tools: readonly OfferedTool[], description: string) {
  const steps: FlowStep[] = [];
  const add = (type: string, text?: string, inputs: string[] = []) => {
    const id = `s${steps.length + 1}`;
    steps.push({ id, type, text, inputs });
    return id;
  };
  const takesPicture = ({ images: [least, most] }: OfferedTool) => least <= 1 && most >= 1;
  const leftOut: string[] = [];
  let last: string | undefined;
  for (const part of description.split(/[,;.]\s|\b(?:and|then)\b/).map((text) => text.trim())) {
    if (!part || steps.length > 12) continue;
    if (!last && /\b(take|upload|my|from an?)\b.*\b(photo|picture|image|sketch)\b/i.test(part)) {
      last = add("image_input");
      continue;
    }
    // Once there is a picture, just tools that accept one stay in the running; at the start, those
    // that need at most one.
    const fitting = tools.filter((tool) => (last ? takesPicture(tool) : tool.images[0] <= 1));
    const tool =
      toolFor(part, fitting) ??
      fitting.find(({ id }) => id === (last ? "edit" : "generate")) ??
      (last ? undefined : fitting[0]);
    if (!tool) {
      leftOut.push(`“${part}”`);
      continue;
    }
    if (!last && tool.images[0] === 1) last = add("image_input");
    const prompt = tool.needs_text ? [add("prompt", part)] : [];
    // With a tool that needs no text, "take a photo, remove the background" gives s1 image_input,
    // s2 the tool fed by s1, and s3 the output fed by s2.
    last = add(tool.id, undefined, [...prompt, ...(last && takesPicture(tool) ? [last] : [])]);
  }
  add("output", undefined, last ? [last] : []);
  const missing = leftOut.length > 0 ? `No tool here can do ${leftOut.join(" or ")}. ` : "";
  return { name: description.slice(0, 60).trim(), steps, note: (missing + PRACTICE_LABEL).slice(0, 1000) };
}

export const flowJobs: readonly ModuleJob[] = [
  [
    FLOW_SYSTEM,
    ({ prompt }) => {
      const { offered, request } = readOffer<OfferedTool>(prompt);
      return draft(offered, request);
    },
  ],
];
