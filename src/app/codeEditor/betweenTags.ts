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

/** Whether something begins there that stands between two tags. Throws where the code can't be read. */
export async function isBetweenTags({ code, offset, isTyped }: TagQuestion): Promise<boolean> {
  const { parse } = babel.parsers[isTyped ? "babel-ts" : "babel"];
  const isHere = ({ type, start, end }: SyntaxNode) =>
    type === "JSXText" ? start <= offset && offset < end : start === offset;
  const isBetween = (node: SyntaxNode): boolean =>
    Boolean(node.children?.some(isHere)) ||
    Object.values(node)
      .flat()
      .some((child) => isNode(child) && child.start <= offset && offset < child.end && isBetween(child));
  const found = (await parse(code, { filepath: "page.tsx" } as never)) as { program: SyntaxNode };
  return isBetween(found.program);
}
