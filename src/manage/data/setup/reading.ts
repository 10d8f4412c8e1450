/** What is typed or read to set up types and sources. */
import type { ObjectProperty } from "../../../lib/manage/data.ts";

/** "Due date:date" on a line of its own, or with commas between. */
export const parsePropertyLines = (text: string): ObjectProperty[] =>
  text
    .split(/[\n,]/)
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece, index) => {
      const [label = "", type] = piece.split(":").map((half) => half.trim());
      const name = label.toLowerCase().replace(/[^a-z0-9_]/g, "_");
      return {
        // Labels in other scripts would all come to the same name.
        name: /[a-z0-9]/.test(name) ? name : `property_${index + 1}`,
        label,
        type: type || "string",
        required: false,
      };
    });

/** "gold_customer" for "Gold Customer!"; "" for a name in another script. */
export const toApiName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "");

/** Those of a CSV file, as far as its first line tells them without a quoted comma. */
export const readCsvHeaders = (text: string): string[] =>
  (text.split(/\r?\n/, 1)[0] ?? "").split(",").map((piece) => piece.replace(/^"|"$/g, "").trim());

const plain = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, "");

/** Which property takes which column; columns that fit none stay out. */
export function mapCsvHeaders(
  headers: readonly string[],
  properties: readonly ObjectProperty[],
): Record<string, string> {
  const pairs = headers.flatMap((header) => {
    const wanted = plain(header);
    const found =
      wanted && properties.find(({ name, label }) => [plain(name), plain(label)].includes(wanted));
    return found ? [[header, found.name] as const] : [];
  });
  return Object.fromEntries(pairs);
}
