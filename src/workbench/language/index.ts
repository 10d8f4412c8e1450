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
  leaveProjectsToServers(monaco);
  registerServerFeatures(monaco);
  registerTabCompletion(monaco);
  registerGitHubReferences(monaco);
}

/** The widget's own service sees single files and knows no project's settings: what it finds isn't what a build finds. */
function leaveProjectsToServers({ typescript }: CodeEditor): void {
  for (const defaults of [typescript.typescriptDefaults, typescript.javascriptDefaults]) {
    defaults.setDiagnosticsOptions({
      noSyntaxValidation: true,
      noSemanticValidation: true,
      noSuggestionDiagnostics: true,
    });
    defaults.setCompilerOptions({
      ...defaults.getCompilerOptions(),
      jsx: typescript.JsxEmit.ReactJSX,
      target: typescript.ScriptTarget.ESNext,
      allowNonTsExtensions: true,
    });
    defaults.setModeConfiguration({
      ...defaults.modeConfiguration,
      hovers: false,
      definitions: false,
      references: false,
      rename: false,
    });
  }
}
