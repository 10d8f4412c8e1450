/** What the code editor knows about the code in it. */
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { registerDocumentSymbols } from "./documentSymbols.ts";
import { registerGitHubReferences } from "./githubReferences.ts";
import { registerOffers } from "./offers.ts";
import { registerServerFeatures } from "./serverFeatures.ts";
import { registerTabCompletion } from "./tabCompletion.ts";

let installed = false;

/** Once for all editors of the window. */
export function installLanguageServices(monaco: CodeEditor): void {
  if (installed) return;
  installed = true;
  registerServerFeatures(monaco);
  registerOffers(monaco);
  registerDocumentSymbols(monaco);
  registerTabCompletion(monaco);
  registerGitHubReferences(monaco);
  leadToShownProblems(monaco);
}

/** Texts that aren't in view aren't checked: what was found in them may be mended, or their folder closed. */
function leadToShownProblems({ editor, KeyCode, KeyMod }: CodeEditor): void {
  editor.addKeybindingRules([
    { keybinding: KeyCode.F8, command: "editor.action.marker.next", when: "editorFocus" },
    { keybinding: KeyMod.Shift | KeyCode.F8, command: "editor.action.marker.prev", when: "editorFocus" },
  ]);
}
