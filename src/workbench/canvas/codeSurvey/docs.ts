/** What a project's files say of it: its languages, its modules, and what each offers to the others. */

import { classifyChangedFile } from "../../../lib/changeCategory.ts";
import type { SourceFile } from "../../../lib/codeSymbols.ts";
import { baseName } from "../../../lib/paths.ts";
import { exportedSymbols } from "./exportedSymbols.ts";
import { type LanguageBadge, languageBadge } from "./languageBadge.ts";
import { moduleNamer } from "./modules.ts";
import { Tally } from "./tally.ts";

export interface LanguageCount extends LanguageBadge {
  n: number;
}
export interface ModuleDocs {
  name: string;
  files: number;
  /**
   * At most four, the most frequent first.
   */
  langs: LanguageCount[];
  /** By file, the names that it exports. */
  api: { file: string; symbols: string[] }[];
}
export interface DocsModel {
  /** "" without one. */
  readme: string;
  /**
   * Leaves out config files, which `totalFiles` includes, so the counts here may add up to less
   * than that total.
   */
  langMix: LanguageCount[];
  totalFiles: number;
  modules: ModuleDocs[];
}

const MAX_LANGUAGES = 8;
const MAX_MODULE_LANGUAGES = 4;
const MAX_API_FILES = 8;
const MAX_SYMBOLS = 12;

function languagesOf(paths: readonly string[], limit: number): LanguageCount[] {
  // Keyed by label, so that extensions with a common badge, such as "ts" and "mts", are one
  // language.
  const badges = new Map(paths.map(languageBadge).map((badge) => [badge.label, badge]));
  const most = new Tally(paths.map((path) => languageBadge(path).label)).most(limit);
  // The empty colour only satisfies the type, as each label was made from these same paths; the
  // spread badge replaces it.
  return most.flatMap(([label, n]) => ({ color: "", ...badges.get(label), label, n }));
}

/** `sources` are those of the files whose exports are looked at. */
export function surveyDocs(
  paths: readonly string[],
  readme: string,
  sources: readonly SourceFile[],
): DocsModel {
  // A path without a source here has no symbols below and drops out of `api`, though it still
  // counts in `files`.
  const exported = new Map(sources.map(({ path, content }) => [path, exportedSymbols(content)]));
  // Files without exports are removed before the cut to eight, so they take no place from those
  // that have some.
  const modules = Array.from(Map.groupBy(paths, moduleNamer(paths)), ([name, own]) => ({
    name,
    files: own.length,
    langs: languagesOf(own, MAX_MODULE_LANGUAGES),
    api: own
      .map((path) => ({ file: baseName(path), symbols: exported.get(path)?.slice(0, MAX_SYMBOLS) ?? [] }))
      .filter(({ symbols }) => symbols.length > 0)
      .slice(0, MAX_API_FILES),
  }));
  return {
    readme,
    langMix: languagesOf(
      paths.filter((path) => classifyChangedFile(path) !== "config"),
      MAX_LANGUAGES,
    ),
    totalFiles: paths.length,
    modules: modules.sort((a, b) => b.files - a.files),
  };
}
