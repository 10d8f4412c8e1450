import { CHANGES_TAG } from "../../src/lib/agentWords.ts";
import type { ToolDefinition } from "../model/conversation.ts";
import type { Instructions } from "./agentRun.ts";

/** A titled part of the instructions. */
export type Section = [title: string, text: string];

/**
 * What the agent of a session was told at the beginning, and what of it holds now. The beginning of every request
 * stays the same, so that servers needn't read the whole conversation anew; what has changed is said behind it.
 */
export interface Standing {
  first: Section[];
  now: Section[];
  tools: ToolDefinition[];
}

const text = (section: Section): string => section.filter(Boolean).join("\n");
const textOf = (sections: readonly Section[]): string => sections.map(text).join("\n\n");

export const beginStanding = (sections: Section[], tools: ToolDefinition[]): Standing => ({
  first: sections,
  now: sections,
  tools,
});

/** The next turn's, and what the agent must hear of it. */
export function continueStanding(
  before: Standing,
  sections: Section[],
  tools: ToolDefinition[],
): { standing: Standing; news: string } {
  const told = new Set(before.now.map(text));
  const titles = new Set(sections.map(([title]) => title));
  const news = [
    ...sections.filter((section) => !told.has(text(section))),
    ...before.now.flatMap(([title]): Section[] => (titles.has(title) ? [] : [[title, "(holds no longer)"]])),
  ];
  const current = new Map(tools.map((tool) => [tool.function.name, tool]));
  const known = before.tools.map((tool) => current.get(tool.function.name) ?? tool);
  const names = new Set(known.map((tool) => tool.function.name));
  return {
    standing: {
      first: before.first,
      now: sections,
      tools: [...known, ...tools.filter((tool) => !names.has(tool.function.name))],
    },
    news:
      news.length > 0
        ? `<${CHANGES_TAG}>\nThis has changed since you were told it. From now on it holds instead:\n\n${textOf(news)}\n</${CHANGES_TAG}>`
        : "",
  };
}

export const instructionsOf = ({ first, tools }: Standing): Instructions => ({
  system: textOf(first),
  tools,
});
