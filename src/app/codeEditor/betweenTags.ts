/** Finds what stands between the tags of a script's pages, where a line comment would be a text. */
import * as babel from "prettier/plugins/babel";

export interface TagQuestion {
  code: string;
  offset: number;
  isTyped: boolean;
}

interface SyntaxNode {
  type: string;
  start: number;
  end: number;
  /** What stands between the node's tags. */
  children?: SyntaxNode[];
}

const isNode = (value: unknown): value is SyntaxNode =>
  typeof value === "object" && value !== null && "type" in value && "start" in value;

const MOST_LINES_LEFT_OUT = 5;

/** Somebody may be in the middle of a statement elsewhere: then what can't be read is left out, line by line. */
async function parseAround(code: string, isTyped: boolean, tries = 0): Promise<SyntaxNode> {
  const { parse } = babel.parsers[isTyped ? "babel-ts" : "babel"];
  try {
    return ((await parse(code, { filepath: "page.tsx" } as never)) as { program: SyntaxNode }).program;
  } catch (error) {
    const line = (error as { loc?: { start?: { line?: number } } }).loc?.start?.line;
    if (line === undefined || tries === MOST_LINES_LEFT_OUT) throw error;
    const rows = code.split("\n");
    const last = rows.findLastIndex((row, index) => index < line && row.trim());
    const rest = rows.map((row, index) => (index === last ? " ".repeat(row.length) : row)).join("\n");
    return parseAround(rest, isTyped, tries + 1);
  }
}

/** Whether something begins there that stands between two tags. Throws where the code can't be read. */
export async function isBetweenTags({ code, offset, isTyped }: TagQuestion): Promise<boolean> {
  const isHere = ({ type, start, end }: SyntaxNode) =>
    type === "JSXText" ? start <= offset && offset < end : start === offset;
  const isBetween = (node: SyntaxNode): boolean =>
    Boolean(node.children?.some(isHere)) ||
    Object.values(node)
      .flat()
      .some((child) => isNode(child) && child.start <= offset && offset < child.end && isBetween(child));
  return isBetween(await parseAround(code, isTyped));
}
