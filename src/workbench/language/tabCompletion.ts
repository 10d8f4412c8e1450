/** Suggests how the code goes on at the cursor. */
import type { languages as EditorLanguages, editor, IDisposable } from "monaco-editor";
import { hasHooks } from "../../agents/hooks/hooksFile.ts";
import { runHooks } from "../../agents/hooks/runHooks.ts";
import { pathMatchesGlobs } from "../../agents/rules/index.ts";
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { documentOfModel } from "../../app/documents/documents.ts";
import { reportTabEvent, type TabCompletionEvent, tabComplete } from "../../services/controlPlane/index.ts";
import { lspMissingImports } from "../../services/orchestrator/languageServers.ts";
import { type AppSettings, loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { isTabEnabledFor } from "../../services/settings/tabPreferences.ts";
import { editorRange, lspPlace } from "./places.ts";

/**
 * How much of the text goes into a question: with the cursor at offset 5000, that is 3000 to 5000
 * before it and up to 5800 after it.
 */
const PREFIX_CHARACTERS = 2000;
const SUFFIX_CHARACTERS = 800;
/** Each question costs money: nobody asks between the letters of a word. */
const PAUSE_MS = 300;

type InlineCompletions = EditorLanguages.InlineCompletions;

/**
 * Without such a hook nothing is run and the answer is yes; with one, its verdict decides.
 */
async function mayRead(path: string): Promise<boolean> {
  if (!(await hasHooks("beforeTabFileRead"))) return true;
  return (await runHooks("beforeTabFileRead", { file_path: path })).allow;
}

/** Where the user wants no suggestions. */
function isQuietPlace({ editor }: CodeEditor, path: string, prefix: string, language: string): boolean {
  if (!isTabEnabledFor(language)) return true;
  // For example, `*.env, src/{a,b}.ts` gives two patterns, `*.env` and `src/{a,b}.ts`.
  const { tabIgnoredFiles, suggestionsWhileCommenting } = loadSettings();
  // A comma within braces belongs to the pattern.
  const globs = tabIgnoredFiles.split(/[\s,]+(?![^{]*\})/).filter(Boolean);
  if (pathMatchesGlobs(globs, path)) return true;
  if (suggestionsWhileCommenting) return false;
  // The last token of the prefix is the one the cursor stands behind. Without any token the place
  // isn't quiet.
  return editor.tokenize(prefix, language).flat().at(-1)?.type.includes("comment") ?? false;
}

/**
 * Kept for each suggestion shown, until it is taken: its event also remembers whether that has
 * been reported.
 */
interface Shown {
  path: string;
  model: editor.ITextModel;
  event: TabCompletionEvent;
}

/**
 * `a.b$1` gives `a` and `b$1`; a text without words gives an empty list instead of null.
 */
const wordsOf = (text: string) => text.match(/[\w$]+/g) ?? [];

/** Only for what the suggestion brought: the user's own unfinished names are theirs. */
async function addImports({ model, event }: Shown): Promise<void> {
  // The question is about the whole file, so any position will do.
  const place = lspPlace(model, { lineNumber: 1, column: 1 });
  // The ranges in the answer fit only the text as it is now. Two waits follow, and if anything is
  // typed meanwhile the imports are dropped rather than put in the wrong place.
  const version = model.getVersionId();
  const brought = new Set(wordsOf(event.suggestion ?? ""));
  const edits = place ? await lspMissingImports(place) : [];
  await documentOfModel(model)?.untilFree();
  if (model.isDisposed() || model.getVersionId() !== version) return;
  // With `readFile` in the suggestion, an edit that imports `readFile` is kept.
  const wanted = edits.filter(({ newText }) => wordsOf(newText).some((word) => brought.has(word)));
  model.pushEditOperations(
    [],
    wanted.map(({ range, newText }) => ({ range: editorRange(range), text: newText })),
    () => null,
  );
}

/** The editor takes a suggestion word by word of itself: the key is freed unless the user wants that. */
function followPartialAccepts({ editor, KeyMod, KeyCode }: CodeEditor): void {
  // The rule that takes the key from the editor, or null while the editor has it. A settings
  // change that leaves the choice as it was keeps the present rule, so rules don't pile up.
  let freed: IDisposable | null = null;
  const follow = ({ partialAccepts }: Readonly<AppSettings>) => {
    if (partialAccepts) freed?.dispose();
    freed = partialAccepts
      ? null
      : (freed ??
        editor.addKeybindingRule({
          keybinding: KeyMod.CtrlCmd | KeyCode.RightArrow,
          command: "-editor.action.inlineSuggest.acceptNextWord",
        }));
  };
  follow(loadSettings());
  onSettingsChange(follow);
}

export function registerTabCompletion(monaco: CodeEditor): void {
  const { languages, Range } = monaco;
  // One for all editors: a new question ends the one before, wherever that was asked.
  let request = new AbortController();
  // The editor hands the same object back when a suggestion is taken, which is how its record is
  // found; the entry goes away with the object.
  const shown = new WeakMap<InlineCompletions, Shown>();
  followPartialAccepts(monaco);
  /** The first time that any of it is taken. */
  const noteAccepted = (completions: InlineCompletions) => {
    // Taken word by word, a suggestion comes here several times. The mark is set before the
    // report, so later words and the end of its lifetime report nothing more.
    const accepted = shown.get(completions);
    if (!accepted || accepted.event.accepted) return;
    accepted.event.accepted = true;
    reportTabEvent(accepted.event);
    void runHooks("afterTabFileEdit", { file_path: accepted.path }).catch(() => {});
  };
  languages.registerInlineCompletionsProvider("*", {
    debounceDelayMs: PAUSE_MS,
    async provideInlineCompletions(model, position) {
      // Comes before the checks: even where no suggestion is wanted, an older question has lost
      // its use.
      request.abort();
      request = new AbortController();
      const { signal } = request;
      const text = model.getValue();
      const offset = model.getOffsetAt(position);
      const prefix = text.slice(Math.max(0, offset - PREFIX_CHARACTERS), offset);
      const path = documentOfModel(model)?.place.path ?? "";
      const language = model.getLanguageId();
      // Blank text before the cursor, a model without a document or the editor's own setting each
      // rule a question out.
      const isWanted = prefix.trim() && path && loadEditorSettings().inlineSuggest;
      // A user's program may be asked last of all.
      if (!isWanted || isQuietPlace(monaco, path, prefix, language) || !(await mayRead(path)))
        return { items: [] };
      // Starts after the checks and the hook, so that the latency is that of the service alone.
      const started = performance.now();
      const suffix = text.slice(offset, offset + SUFFIX_CHARACTERS);
      const suggestion = (await tabComplete(prefix, suffix, language, signal))?.text;
      // An answer may still arrive after a newer question has ended this one; it is neither
      // reported nor shown.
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
      // The range is empty at the cursor: the suggestion is inserted and replaces nothing.
      const completions = { items: [{ insertText: suggestion, range: Range.fromPositions(position) }] };
      // A copy, since taking the suggestion sets its `accepted`, and the event already reported
      // must stay as it was.
      shown.set(completions, { path, model, event: { ...event } });
      return completions;
    },
    handlePartialAccept: noteAccepted,
    handleEndOfLifetime(completions, _item, { kind }) {
      // Suggestions that were rejected or passed over end here too, and they leave no further
      // report.
      if (kind !== languages.InlineCompletionEndOfLifeReasonKind.Accepted) return;
      // Does nothing when a part was taken before. Imports are added only here, once the
      // suggestion has been accepted as a whole, and not after single words.
      noteAccepted(completions);
      const accepted = shown.get(completions);
      if (accepted && loadSettings().tabImports) void addImports(accepted);
    },
    // Nothing to free: the records are held weakly.
    disposeInlineCompletions() {},
  });
}
