/** Fenced blocks, as Markdown has them. */

export interface Fence {
  indent: number;
  /** "```", or more of them. */
  marks: string;
  /** "ts"; "" for the end of a block, or where nobody named a language. */
  label: string;
}

export function fenceOf(line: string): Fence | null {
  const [, indent = "", marks = "", info = ""] = /^([ \t]*)(`{3,}|~{3,})([^`]*)$/.exec(line) ?? [];
  const [label = ""] = info.trim().toLowerCase().split(/\s/);
  return marks ? { indent: indent.length, marks, label } : null;
}

/** Whether a block is open where a text ends. */
export const isInFence = (before: string): boolean => (before.match(/^\s*```/gm)?.length ?? 0) % 2 === 1;

export interface FirstBlock {
  label: string;
  inner: string;
  /** null when the block doesn't end. */
  behind: string | null;
}

export const namesMarkdown = (label: string): boolean => /^(markdown|md|mdx)$/.test(label);

/** The block with which a text begins. Models forget that others within it need shorter fences than its own. */
export function firstBlock(text: string): FirstBlock | null {
  const [first = "", ...lines] = text.replace(/^(\s*\n)+/, "").split("\n");
  const opening = fenceOf(first);
  if (!opening) return null;
  const { label, marks } = opening;
  const fences = lines.flatMap((line, at) => {
    const fence = fenceOf(line);
    return fence?.marks.startsWith(marks) ? [{ at, isBare: !fence.label }] : [];
  });
  let isWithin = false;
  const end = fences.find(({ isBare }, index) => {
    // Two bare fences in a row stand around a block of the Markdown in this one.
    const isBeginning = !isBare || (namesMarkdown(label) && fences[index + 1]?.isBare === true);
    if (!isWithin && !isBeginning) return true;
    isWithin = !isWithin || !isBare;
    return false;
  });
  if (end)
    return { label, inner: lines.slice(0, end.at).join("\n"), behind: lines.slice(end.at + 1).join("\n") };
  const rest = lines.join("\n");
  const inner = withoutGluedEnd(rest, marks);
  return { label, inner, behind: inner === rest ? null : "" };
}

/** The block of Markdown in which a model hands over a text, below a line that says so. */
export function announcedBlock(text: string): FirstBlock | null {
  const [, block] = /^\s*(?!```)[^\n]*:[*_ \t]*\n\s*(```+(?:markdown|md)\n[\s\S]*)/i.exec(text) ?? [];
  return block ? firstBlock(block) : null;
}

/** Whether such a block may still come. Who announces something does it in a short line. */
export const mayAnnounceBlock = (text: string): boolean =>
  /^\s*(?!```)[^\n]{0,200}(:[*_ \t]*(\n\s*(`*|```+\w*))?)?$/.test(text) || announcedBlock(text) !== null;

/** Some models put the end of a block right behind its last word. */
export function withoutGluedEnd(text: string, marks: string): string {
  const inner = text.trimEnd().slice(0, -marks.length);
  return text.trimEnd().endsWith(marks) && /[^\s`~]$/.test(inner) ? inner : text;
}

/** A text without the block that a model put around all of it. `mayBeBlock`: what was asked for may be one, too. */
export function withoutOuterFence(text: string, mayBeBlock = false): string {
  const block = firstBlock(text);
  const isOuter = block && (namesMarkdown(block.label) || (!mayBeBlock && !block.behind?.trim()));
  return isOuter ? block.inner : text;
}
