/*
 * Picks a limited set of a folder's source files and reads them. The listing is filtered by
 * extension, sorted with core files and short paths first, passed through `inTurns` and only then
 * cut, so the order decides which files are read. `paths` keeps the listing's order and isn't cut
 * to the sample.
 */
import { classifyChangedFile } from "../../lib/changeCategory.ts";
import type { SourceFile } from "../../lib/codeSymbols.ts";
import { readFiles } from "../../services/orchestrator/index.ts";
import { listAllFiles } from "../../services/workspace/index.ts";
import { inTurns } from "./codeSurvey/modules.ts";

export const MAX_LISTED = 4000;
const MAP_SOURCE_PATTERN = /\.(?:tsx?|jsx?|mjs|cjs|py|go|rs|rb|java|s?css)$/i;
const MAP_FILE_LIMIT = 320;

export interface SourceSample {
  /** Of all sources. */
  paths: string[];
  /** As many as can be read while somebody waits. */
  files: SourceFile[];
}

export async function sampleSourceFiles(root: string): Promise<SourceSample> {
  // The limit goes to the listing, before the filter, so files of other kinds can use up part of
  // it.
  const paths = (await listAllFiles(MAX_LISTED, root)).filter((path) => MAP_SOURCE_PATTERN.test(path));
  const isMinor = (path: string) => Number(classifyChangedFile(path) !== "core");
  const telling = paths.toSorted((a, b) => isMinor(a) - isMinor(b) || a.length - b.length);
  return { paths, files: await readFiles(inTurns(telling).slice(0, MAP_FILE_LIMIT), root) };
}
