/** What the code editor knows about the code in it. */
import type { CodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { registerGitHubReferences } from "./githubReferences.ts";
import { registerServerFeatures } from "./serverFeatures.ts";
import { registerTabCompletion } from "./tabCompletion.ts";

let installed = false;

/** Once for all editors of the window. */
export function installLanguageServices(monaco: CodeEditor): void {
  if (installed) return;
  installed = true;
  registerServerFeatures(monaco);
  registerTabCompletion(monaco);
  registerGitHubReferences(monaco);
}
