/** Boards from a brief, and changes to boards in words: the user's model says what to change, and no more. */
import type { BrandKit } from "../../../../src/lib/design/records.ts";
import type { Account } from "../../../accounts/accounts.ts";
import type { Services } from "../../../group.ts";
import { askForRecord } from "../../../models/ask.ts";
import type { BoardStart } from "../templates/templates.ts";
import { answerSchema, type DesignAnswer, tellBoard } from "./format.ts";
import { handOf, type Persona } from "./personas.ts";

/**
 * Shared by both system prompts. The field names and the example must match what answerSchema in
 * format.ts accepts, since the answer is read with that schema.
 */
const RULES = `The design is given as its layers, the lowest first. x and y count in pixels from the top left corner. Layers that lie "in" a frame which "places" them in a column or row get their place from it, so a text may grow there.

Answer with what changes, and nothing else:
- "change": layers by their id, each with its new fields only.
- "add": new layers. With "in", a layer goes to the end of that frame; with "above", it is painted right above that layer.
- "remove": ids.
- "summary": one whole sentence for the user on what you did.
Write finished texts for people to read, with no placeholders and no line breaks inside of a sentence. Use few sizes and colors.

An example: {"change": [{"id": "headline", "text": "Summer starts here", "size": 120}], "add": [{"type": "text", "in": "message", "text": "Until 31 August", "size": 40, "color": "#FFFFFF"}], "remove": ["eyebrow"], "summary": "I gave the headline more weight and added the date."}`;

export const CREATE_SYSTEM = `You are a graphic designer. You turn a template into a finished design for a brief: every text of it is rewritten or removed. Give the design a short "title".

${RULES}`;

export const ASSIST_SYSTEM = `You are a graphic designer. You change a design as its owner asks, and leave all else as it is.

${RULES}`;

/**
 * Parts the persona's hand from the user's words in the prompt. askDesigner writes it and readWish
 * looks for it, so both must use this one constant.
 */
const WISH = "\n\nWhat is wanted:\n";
/**
 * Expects a prompt built by askDesigner. It cuts after the first heading, so a wish that repeats
 * the heading itself comes back whole.
 */
export const readWish = (prompt: string): string => prompt.slice(prompt.indexOf(WISH) + WISH.length);

export interface Wish {
  board: BoardStart;
  text: string;
  role: Persona;
  /**
   * Null when there is no default kit; the model is then told nothing of a brand.
   */
  kit: BrandKit | null;
  signal: AbortSignal;
}

export function askDesigner(
  services: Services,
  account: Account,
  system: string,
  { board, text, role, kit, signal }: Wish,
): Promise<DesignAnswer> {
  // The same told board serves as data and as the base of the schema, so the answer can name only
  // ids that the model was shown. Hidden and locked layers are in neither.
  const told = tellBoard(board);
  const data = [{ title: "The design", text: JSON.stringify(told) }];
  if (kit) {
    // Only these four fields of the kit go to the model.
    const { name, colors, fonts, voice } = kit;
    data.push({ title: "The brand", text: JSON.stringify({ name, colors, fonts, voice }) });
  }
  return askForRecord(services, account, {
    system,
    data,
    prompt: `${handOf(role)}${WISH}${text}`,
    schema: answerSchema(told),
    signal,
  });
}
