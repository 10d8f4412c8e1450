/** The code editor's service for TypeScript and JavaScript, which also knows the texts of pages in it. */
import { initialize } from "monaco-editor/internal/common/initialize.js";
import {
  type SyntaxNode,
  typescript,
} from "monaco-editor/languages/features/typescript/lib/typescriptServices.js";
import { TypeScriptWorker } from "monaco-editor/languages/features/typescript/tsWorker.js";
import type { TagAware } from "./commentTags.ts";

class TagAwareWorker extends TypeScriptWorker implements TagAware {
  async isBetweenTags(uri: string, offset: number) {
    const file = this.getLanguageService().getNonBoundSourceFile(uri);
    // The end is exclusive, so an offset where two neighbours meet belongs to the second alone.
    const isIn = ({ pos, end }: SyntaxNode) => pos <= offset && offset < end;
    // True inside a text between tags, or exactly where another child starts: in `<p><b/></p>`
    // offset 3 has no text around it, but `<b/>` begins there. Otherwise the search goes down only
    // into the nodes that hold the offset.
    const isBetween = (node: SyntaxNode): boolean =>
      (node.children ?? []).some((child) =>
        typescript.isJsxText(child) ? isIn(child) : child.getStart(file) === offset,
      ) || Boolean(typescript.forEachChild(node, (child) => isIn(child) && isBetween(child)));
    return isBetween(file);
  }
}

self.onmessage = () => initialize((context, data) => new TagAwareWorker(context, data));
