/** The code editor's service for styles. By itself it puts a semicolon behind the cursor, where the typed one meets it. */
import { initialize } from "monaco-editor/internal/common/initialize.js";
import { CSSWorker } from "monaco-editor/languages/features/css/cssWorker.js";

class TypedEndWorker extends CSSWorker {
  override async doComplete(uri: string, position: unknown) {
    const offers = await super.doComplete(uri, position);
    for (const { textEdit } of offers?.items ?? [])
      if (textEdit) textEdit.newText = textEdit.newText.replace(/\$0;$/, "");
    return offers;
  }
}

self.onmessage = () => initialize((context, data) => new TypedEndWorker(context, data));
