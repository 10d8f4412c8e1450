import { KeptPlaces } from "../../lib/keptParts.ts";

/** How many brackets are open at the end of a text. A formatter adds and takes away only pairs. */
const depthOf = (text: string) => (text.match(/[([{]/g)?.length ?? 0) - (text.match(/[)\]}]/g)?.length ?? 0);
const blanksIn = (text: string) => /^\s*/.exec(text)?.[0] ?? "";

/**
 * What a formatter has made of a text, as the editor is to show it: with the blanks and the fresh line behind which somebody types
 * on at the end of a line. null: it has taken away the comma there, without which the next word would join the last one or stand
 * behind the list.
 */
export function withBlanks(text: string, formatted: string, caret: number): string | null {
  const before = text.slice(0, caret).trimEnd();
  const rest = text.slice(caret);
  const blanks = text.slice(before.length, caret);
  const place = new KeptPlaces(before + rest, formatted).placeOf(before.length);
  const above = formatted.slice(0, place);
  if (before.endsWith(",") && !(above.endsWith(",") && depthOf(above) === depthOf(before))) return null;
  if (!blanks || /^[^\S\n]*\S/.test(rest)) return formatted;
  const room = blanksIn(formatted.slice(place));
  const below = formatted.slice(place + room.length);
  if (room.startsWith(blanks) && /[\r\n]/.test(formatted[place + blanks.length] ?? "\n")) return formatted;
  const lineEnd = below && /\r?\n[^\S\n]*$/.exec(room)?.[0];
  return formatted.slice(0, place) + blanks + (lineEnd || blanksIn(rest)) + below;
}
