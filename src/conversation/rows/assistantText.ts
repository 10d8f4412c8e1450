/** Text of the model without the machine-readable actions that some models write between their words. */

interface Fence {
  mark: string;
  info: string;
}

export function parseFenceLine(line: string): Fence | null {
  const [, fence, info] = /^ {0,3}(`{3,}|~{3,}) *([^\s`]*) *$/.exec(line) ?? [];
  return fence ? { mark: fence.charAt(0), info: (info ?? "").toLowerCase() } : null;
}

export function isActionJson(text: string): boolean {
  const trimmed = text.trim();
  if (!trimmed.startsWith("{") || !trimmed.endsWith("}")) return false;
  try {
    return "action" in (JSON.parse(trimmed) as object);
  } catch {
    return /^\{\s*"(?:action|intent)"\s*:/.test(trimmed);
  }
}

function endOfBlock(lines: string[], start: number, mark: string): number {
  for (let i = start + 1; i < lines.length; i++) {
    const fence = parseFenceLine(lines[i] as string);
    if (fence?.mark === mark && fence.info === "") return i;
  }
  return -1;
}

export function stripActionBlocks(text: string): string {
  if (!text) return "";
  const lines = text.split("\n");
  const kept: string[] = [];
  for (let i = 0; i < lines.length; i++) {
    const line = lines[i] as string;
    const fence = parseFenceLine(line);
    if (!fence) {
      kept.push(line);
      continue;
    }
    const end = endOfBlock(lines, i, fence.mark);
    const last = end === -1 ? lines.length : end;
    const body = lines.slice(i + 1, last).join("\n");
    const isDropped = !body.trim() || isActionJson(body) || (end === -1 && fence.info === "json");
    if (!isDropped) kept.push(...lines.slice(i, last + 1));
    i = last;
  }
  const result = kept.join("\n");
  return isActionJson(result) ? "" : result.replace(/\n{3,}/g, "\n\n").trim();
}
