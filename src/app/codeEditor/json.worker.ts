/** The code editor's service for JSON. By itself it takes every file for a strict one. */
import { initialize } from "monaco-editor/internal/common/initialize.js";
import { JSONWorker } from "monaco-editor/languages/features/json/jsonWorker.js";
import { takesComments } from "../../lib/jsonc.ts";

/** The JSON service's numbers for what it finds. */
const FINDING = { trailingComma: 519, comment: 521, schemaNotFetched: 768 };

class FileAwareWorker extends JSONWorker {
  override async doValidation(uri: string) {
    const allowed = [
      // The service may not fetch schemas, so that a missing one says nothing about the file.
      FINDING.schemaNotFetched,
      ...(takesComments(new URL(uri).pathname) ? [FINDING.comment, FINDING.trailingComma] : []),
    ];
    const found = await super.doValidation(uri);
    return found.filter(({ code }) => !allowed.includes(code));
  }
}

self.onmessage = () => initialize((context, data) => new FileAwareWorker(context, data));
