/*
 * Turns the list of replaced tools into text for editing and back again, one line per tool.
 */
import type { RunSettings } from "../../../lib/agentTeam/records.ts";
import { readNumber } from "../../../lib/format/readNumber.ts";

type Tools = RunSettings["replaced_tools"];

/** One tool a line: "Zendesk: 199". */
export const writeTools = (tools: Tools): string =>
  tools.map(({ name, monthly_usd }) => (monthly_usd === null ? name : `${name}: ${monthly_usd}`)).join("\n");

export function readTools(text: string): Tools {
  const lines = text.split("\n").map((line) => line.trim());
  return lines.filter(Boolean).map((line) => {
    // The last colon separates the cost, so "Suite: Pro: 40" has the name "Suite: Pro". Without a
    // colon, or with its only one in front, the whole line is the name.
    const colon = line.lastIndexOf(":");
    if (colon < 1) return { name: line, monthly_usd: null };
    // A cost that can't be read counts as none: "Zendesk: lots" gives null, and is written back as
    // "Zendesk".
    const monthly_usd = readNumber(line.slice(colon + 1), false) ?? null;
    return { name: line.slice(0, colon).trim(), monthly_usd };
  });
}
