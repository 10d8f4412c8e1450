import type { CodeEditor } from "./loadCodeEditor.ts";

const IN_SEARCH = "editorFocus && findInputFocussed && !editorTextFocus";
const IN_REPLACEMENT = "editorFocus && replaceInputFocussed && !editorTextFocus";

/**
 * The widget notices late that its search field has lost the keys. Until then Enter in the text would go to the next match, which the
 * next letter would replace.
 */
export function enterInText({ editor, KeyCode, KeyMod }: CodeEditor): void {
  const keys = [
    { keybinding: KeyCode.Enter, command: "editor.action.nextMatchFindAction", when: IN_SEARCH },
    {
      keybinding: KeyMod.Shift | KeyCode.Enter,
      command: "editor.action.previousMatchFindAction",
      when: IN_SEARCH,
    },
    { keybinding: KeyCode.Enter, command: "editor.action.replaceOne", when: IN_REPLACEMENT },
  ];
  editor.addKeybindingRules([
    ...keys.map(({ keybinding, command }) => ({ keybinding, command: `-${command}` })),
    ...keys,
  ]);
}
