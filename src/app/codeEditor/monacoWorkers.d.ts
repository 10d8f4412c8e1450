/** Parts of the code editor that come without types. */
declare module "monaco-editor/internal/common/initialize.js" {
  export function initialize(create: (context: unknown, data: unknown) => object): void;
}
declare module "monaco-editor/languages/features/css/cssWorker.js" {
  export class CSSWorker {
    constructor(context: unknown, data: unknown);
    doComplete(
      uri: string,
      position: unknown,
    ): Promise<{ items: { textEdit?: { newText: string } }[] } | null>;
  }
}
declare module "monaco-editor/languages/features/json/jsonWorker.js" {
  export class JSONWorker {
    constructor(context: unknown, data: unknown);
    doValidation(uri: string): Promise<{ code: number }[]>;
  }
}
declare module "monaco-editor/languages/features/typescript/lib/typescriptServices.js" {
  export interface SyntaxNode {
    pos: number;
    end: number;
    /** What stands between the node's tags. */
    children?: SyntaxNode[];
    getStart(file: SyntaxNode): number;
  }
  export const typescript: {
    isJsxText(node: SyntaxNode): boolean;
    forEachChild<T>(node: SyntaxNode, visit: (child: SyntaxNode) => T | undefined): T | undefined;
  };
}
declare module "monaco-editor/languages/features/typescript/tsWorker.js" {
  import type { SyntaxNode } from "monaco-editor/languages/features/typescript/lib/typescriptServices.js";
  export class TypeScriptWorker {
    constructor(context: unknown, data: unknown);
    getLanguageService(): { getNonBoundSourceFile(uri: string): SyntaxNode };
  }
}
