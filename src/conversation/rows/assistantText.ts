/** Text of the model without the machine-readable actions that some models write between their words. */

/** Lines that open or close a block of code, with the fence and the word behind it. */
const FENCE_LINES = /(?<=^|\n) {0,3}(`{3,}|~{3,}) *(?:([^\s`]+) *)?(?:\n|$)/g;

function isActionJson(text: string): boolean {
  const trimmed = text.trim();
  if (!trimmed.startsWith("{") || !trimmed.endsWith("}")) return false;
  try {
    return "action" in (JSON.parse(trimmed) as object);
  } catch {
    return /^\{\s*"(?:action|intent)"\s*:/.test(trimmed);
  }
}

/** Asked with every word of a growing answer, so a long one is searched for fences, not taken apart into lines. */
function withoutActionBlocks(text: string): string {
  const fences = [...text.matchAll(FENCE_LINES)].map(({ 0: line, 1: fence = "", 2: info = "", index }) => ({
    mark: fence.charAt(0),
    info: info.toLowerCase(),
    start: index,
    end: index + line.length,
  }));
  let kept = "";
  let from = 0;
  for (let i = 0; i < fences.length; i++) {
    const open = fences[i] as (typeof fences)[0];
    let last = i + 1;
    while (fences[last] && (fences[last]?.mark !== open.mark || fences[last]?.info)) last += 1;
    const close = fences[last];
    const body = text.slice(open.end, close?.start);
    if (!body.trim() || isActionJson(body) || (!close && open.info === "json")) {
      kept += text.slice(from, open.start);
      from = close?.end ?? text.length;
    }
    if (!close) break;
    i = last;
  }
  return kept + text.slice(from);
}

export function stripActionBlocks(text: string): string {
  const result = withoutActionBlocks(text);
  return isActionJson(result) ? "" : result.replace(/\n{3,}/g, "\n\n").trim();
}
