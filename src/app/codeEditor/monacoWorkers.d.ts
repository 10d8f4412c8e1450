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
    /**
     * Each finding is typed by its `code` alone, the number by which the JSON worker drops some of
     * them; those that stay are handed on as the same objects.
     */
    doValidation(uri: string): Promise<{ code: number }[]>;
  }
}
