/*
 * Sorts a tool by its name alone into a kind of action, with a verb and an icon for its row. The
 * name is put in lower case and tried against an ordered list of patterns, and the first match
 * supplies all three values. Most patterns match anywhere inside the name, so their order carries
 * meaning: narrow rules have to stand before broad ones. The call's arguments play no part, and a
 * name that matches nothing still gets a usable result.
 */
import type { ActionKind } from "./types.ts";

export interface ToolPresentation {
  kind: ActionKind;
  /** In the past tense. */
  verb: string;
  icon: string;
}

/**
 * Nobody knows the names of all tools, so words in the name decide; the first rule that finds one wins.
 * Between `\b`, a word must stand alone, and "_" is a letter of it.
 */
const RULES: readonly [words: RegExp, kind: ActionKind, verb: string, icon: string][] = [
  [/notebook|ipynb|jupyter|kernel/, "run", "Ran", "notebook"],
  [/pull_request|pullrequest|\bpr\b|issue|github/, "search", "Checked", "github"],
  [/commit|stage|\bdiff\b|blame|worktree|branch|rebase|merge/, "run", "Ran", "source-control"],
  [/sql|query|database|\bdb\b|postgres|mysql|mssql|sqlite/, "search", "Queried", "database"],
  [/view_image|image_view|show_image/, "explore", "Viewed image", "eye"],
  [/browser|open_page|screenshot|navigate|playwright|puppeteer/, "search", "Opened", "browser"],
  [/fetch|http|web|browse|url|crawl|curl|download|scrape/, "search", "Fetching", "globe"],
  [/usage|reference|definition|implementation|symbol/, "search", "Found", "references"],
  [/semantic_search|codebase|embed/, "search", "Searched", "telescope"],
  [/grep|search|find|glob/, "search", "Searched", "search"],
  [/error|problem|diagnostic|lint/, "explore", "Checked", "warning"],
  [/test|jest|spec/, "run", "Tested", "beaker"],
  [/debug|breakpoint|step_over|step_into|stack/, "run", "Debugged", "debug-alt"],
  [/todo|task_list|plan/, "other", "Planned", "checklist"],
  [/memory|remember|recall/, "other", "Memory", "note"],
  [/subagent|delegate|spawn_agent/, "other", "Delegated", "robot"],
  [/install|package|dependency/, "run", "Installed", "package"],
  [/deploy|docker|container|kubernetes|aws|azure|gcp/, "run", "Deployed", "cloud"],
  [/analyz|analyse|audit|review|examine|scan|assess|evaluate/, "explore", "Reviewed", "eye"],
  [/list_dir|listdir|readdir|read_dir|tree/, "explore", "Listed", "folder-opened"],
  [/read|cat|open|view|ls|list|stat|inspect/, "explore", "Read", "file"],
  [/mkdir|new_folder|create_dir/, "create", "Created", "new-folder"],
  [/write|create|touch|new|scaffold|init/, "create", "Created", "new-file"],
  [/multi_replace|replace_all|rename/, "edit", "Edited", "replace-all"],
  [/edit|patch|apply|replace|modify|update|insert/, "edit", "Edited", "edit"],
  [/delete|remove|rm\b|trash/, "edit", "Deleted", "trash"],
  [/shell|exec|run|bash|cmd|term|build|npm|pnpm|yarn|cargo|node|python|git/, "run", "Ran", "terminal"],
];

export function classifyToolName(tool: string): ToolPresentation {
  // The patterns are in lower case and heed case, so "ReadFile" would otherwise miss the rule for
  // "read".
  const name = tool.toLowerCase();
  // "run_tests" stops at the rule with "test" and gives "Tested"; the last rule, with "run", is
  // never reached.
  const rule = RULES.find(([words]) => words.test(name));
  // An unknown tool shows its own name, in its original spelling, in place of a verb.
  if (!rule) return { kind: "other", verb: tool, icon: "tools" };
  const [, kind, verb, icon] = rule;
  return { kind, verb, icon };
}
