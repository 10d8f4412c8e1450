/** Where in a change a reviewer should look first. */
import type { ChangeCategory } from "../../../lib/changeCategory.ts";

interface ChangedFile {
  additions: number;
  deletions: number;
  lines: readonly { type: string; text: string; newLine?: number }[];
}

export interface RiskFlag {
  /** In the new text; 0 when it has none. */
  line: number;
  /**
   * Trimmed but otherwise whole, even where only the first LOOKED_AT characters were tested.
   */
  text: string;
  why: string;
}

/**
 * Flags add 9 points each in `riskScore`, so this cap also holds their share at 54 when the count
 * comes from `flagRiskyLines`.
 */
const MAX_FLAGS = 6;
/** Longer lines are made by programs, and some rules are slow on them. */
const LOOKED_AT = 1000;

/** The first that fits a line gives the reason. */
const RISKY_LINE_RULES: [RegExp, string][] = [
  [/\bas\s+any\b|: any\b|<any>/, "Untyped `any` escapes type safety"],
  // "f(x) !== y" compares.
  [/!\s*\.|\)\s*!(?!=)/, "Non-null assertion may hide a null path"],
  [/(?<![\w$])eval\(|new Function\(/, "Dynamic eval — injection risk"],
  [/process\.env\.|getenv\(/, "Reads environment — verify config"],
  [/await[^;]+await/, "Sequential awaits — possible perf issue"],
  [/Promise\.(?:all|race)/, "Concurrency — check error handling"],
  [/catch\s*(?:\(\s*\)\s*\{|\{\s*\})/, "Empty catch swallows errors"],
  [/setTimeout|setInterval/, "Timer — confirm cleanup"],
  [/TODO|FIXME|HACK|XXX/, "Unfinished marker left in code"],
  [/innerHTML|dangerouslySetInnerHTML/, "Raw HTML — XSS surface"],
  [/password|secret|token|api[_-]?key/i, "Possible secret in source"],
  // "a?.b" and "a ?? b" choose nothing.
  [/(?<!\?)\?(?![.?])\s*[^:]+(?<!\?)\?(?![.?])\s*[^:]+:/, "Nested ternary — readability risk"],
];

export function flagRiskyLines({ lines }: Pick<ChangedFile, "lines">): RiskFlag[] {
  const flags: RiskFlag[] = [];
  for (const { type, text, newLine = 0 } of lines) {
    // Only added lines count: removed and unchanged ones neither raise a flag nor use up the
    // limit.
    if (type !== "add") continue;
    // None of the patterns has the `g` flag, so `test` keeps no position between lines and the
    // shared expressions can be reused. A match that starts beyond the cut is not seen.
    const why = RISKY_LINE_RULES.find(([pattern]) => pattern.test(text.slice(0, LOOKED_AT)))?.[1];
    if (why) flags.push({ line: newLine, text: text.trim(), why });
    if (flags.length === MAX_FLAGS) break;
  }
  return flags;
}

/**
 * A category without an entry here falls back to OTHER_BASE, so a new one needs no change to
 * compile.
 */
const CATEGORY_BASE: Partial<Record<ChangeCategory, number>> = { core: 40, tests: 18, config: 22 };
const OTHER_BASE = 8;

/** From 8 to 154. */
export function riskScore(
  { additions, deletions }: Pick<ChangedFile, "additions" | "deletions">,
  category: ChangeCategory,
  flagCount: number,
): number {
  // Deletions count in both terms, each with its own ceiling, so size adds at most 60. With 120
  // additions and 40 deletions it is 160 / 6 + 40 / 4, about 36.7; a core file with two flags then
  // scores 40 + 36.7 + 18, rounded to 95.
  const size = Math.min(40, (additions + deletions) / 6) + Math.min(20, deletions / 4);
  return Math.round((CATEGORY_BASE[category] ?? OTHER_BASE) + size + 9 * flagCount);
}

export type RiskLevel = "high" | "medium" | "low";

export const RISK_LEVEL_INFO: Record<RiskLevel, { label: string; color: string }> = {
  high: { label: "High", color: "#f85149" },
  medium: { label: "Medium", color: "#d29922" },
  low: { label: "Low", color: "#3fb950" },
};

/**
 * Both limits belong to the higher level. An untouched core file scores 40 and is low; 12 added
 * lines bring it to 42, which is medium.
 */
export const riskLevel = (score: number): RiskLevel =>
  score >= 75 ? "high" : score >= 42 ? "medium" : "low";
