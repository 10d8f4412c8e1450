/*
 * Pins down how mapEditorSettings sorts another editor's keys into taken, skipped and silently
 * ignored, and how it treats null.
 */
import { expect, test } from "vitest";
import { mapEditorSettings } from "./mapEditorSettings.ts";

test("takes what has an equivalent and a usable value, and tells what it left", () => {
  // "14" is a string and Infinity isn't finite, so both numbers are skipped. The theme name has
  // its own field, while the icon theme and the [python] block appear in neither list. taken
  // follows the order of the rules; skipped is sorted.
  expect(
    mapEditorSettings({
      "files.autoSave": "onFocusChange",
      "editor.minimap.enabled": false,
      "editor.cursorSmoothCaretAnimation": "on",
      "editor.wordWrap": "bounded",
      "editor.fontSize": "14",
      "editor.lineHeight": Number.POSITIVE_INFINITY,
      "editor.renderWhitespace": "boundary",
      "editor.guides.indentation": "explicit",
      "workbench.colorTheme": "Sand",
      "workbench.iconTheme": "x",
      "[python]": { "editor.tabSize": 4 },
      "git.autofetch": true,
    }),
  ).toEqual({
    editor: { minimap: false, cursorSmoothCaretAnimation: true, wordWrap: "bounded", autoSave: "afterDelay" },
    themeName: "Sand",
    taken: [
      "editor.wordWrap",
      "editor.minimap.enabled",
      "editor.cursorSmoothCaretAnimation",
      "files.autoSave",
    ],
    skipped: [
      "editor.fontSize",
      "editor.guides.indentation",
      "editor.lineHeight",
      "editor.renderWhitespace",
      "git.autofetch",
    ],
  });
  // Null is read like settings without any keys.
  expect(mapEditorSettings(null)).toEqual({ editor: {}, themeName: "", taken: [], skipped: [] });
});
