/** Suggests how the code goes on at the cursor. */
import type { languages as EditorLanguages } from "monaco-editor";
import { hasHooks } from "../../agents/hooks/hooksFile.ts";
import { runHooks } from "../../agents/hooks/runHooks.ts";
import { pathMatchesGlobs } from "../../agents/rules/index.ts";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { reportTabEvent, type TabCompletionEvent, tabComplete } from "../../services/cloud/index.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { isTabEnabledFor } from "../../services/settings/tabPreferences.ts";
import { findDocumentOfModel } from "../editor/documents.ts";

const PREFIX_CHARACTERS = 2000;
const SUFFIX_CHARACTERS = 800;

type InlineCompletions = EditorLanguages.InlineCompletions;

const pathOfModel = async (uri: string) => (await findDocumentOfModel(uri))?.place.path ?? "";

async function mayRead(path: string): Promise<boolean> {
  if (!(await hasHooks("beforeTabFileRead"))) return true;
  return (await runHooks("beforeTabFileRead", { file_path: path })).allow;
}

/** Where the user wants no suggestions. */
function isQuietPlace({ editor }: CodeEditor, path: string, prefix: string, language: string): boolean {
  if (!isTabEnabledFor(language)) return true;
  const { tabIgnoredFiles, suggestionsWhileCommenting } = loadSettings();
  // A comma within braces belongs to the pattern.
  const globs = tabIgnoredFiles.split(/[\s,]+(?![^{]*\})/).filter(Boolean);
  if (pathMatchesGlobs(globs, path)) return true;
  if (suggestionsWhileCommenting) return false;
  return editor.tokenize(prefix, language).flat().at(-1)?.type.includes("comment") ?? false;
}

export function registerTabCompletion(monaco: CodeEditor): void {
  const { languages, Range } = monaco;
  let request = new AbortController();
  const shown = new WeakMap<InlineCompletions, { path: string; event: TabCompletionEvent }>();
  languages.registerInlineCompletionsProvider("*", {
    async provideInlineCompletions(model, position) {
      request.abort();
      request = new AbortController();
      const { signal } = request;
      const text = model.getValue();
      const offset = model.getOffsetAt(position);
      const prefix = text.slice(Math.max(0, offset - PREFIX_CHARACTERS), offset);
      const path = await pathOfModel(model.uri.toString());
      if (!prefix.trim() || !path || !loadEditorSettings().inlineSuggest || !(await mayRead(path)))
        return { items: [] };

      const language = model.getLanguageId();
      if (isQuietPlace(monaco, path, prefix, language)) return { items: [] };
      const started = performance.now();
      const suffix = text.slice(offset, offset + SUFFIX_CHARACTERS);
      const suggestion = (await tabComplete(prefix, suffix, language, signal))?.text;
      if (!suggestion || signal.aborted) return { items: [] };
      if (!suggestion.trim() && !loadSettings().whitespaceSuggestions) return { items: [] };
      const event = {
        accepted: false,
        latency_ms: Math.round(performance.now() - started),
        language,
        prefix_len: prefix.length,
        suggestion_len: suggestion.length,
        prefix,
        suggestion,
      };
      reportTabEvent(event);
      const completions = { items: [{ insertText: suggestion, range: Range.fromPositions(position) }] };
      shown.set(completions, { path, event });
      return completions;
    },
    handlePartialAccept(completions) {
      const accepted = shown.get(completions);
      shown.delete(completions);
      if (!accepted) return;
      reportTabEvent({ ...accepted.event, accepted: true });
      void runHooks("afterTabFileEdit", { file_path: accepted.path }).catch(() => {});
    },
    disposeInlineCompletions() {},
  });
}
