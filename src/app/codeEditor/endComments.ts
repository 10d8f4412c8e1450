import type { CodeEditor } from "./loadCodeEditor.ts";
import type { Typing } from "./typing.ts";

const WHOLE_COMMENT = /\/\*\*(?:(?!\*\/).)*\*\/$/;
const ADDED_END = " */";

/**
 * A comment that begins with two stars gets its end at once. Whoever writes it in one line types the end as well, and the
 * widget types over single letters only.
 */
export function endComments({ editor }: CodeEditor): void {
  editor.onDidCreateEditor((widget) => {
    (widget as typeof widget & Typing).onDidType((typed) => {
      const model = widget.getModel();
      if (typed !== "/" || !model) return;
      const added = (widget.getSelections() ?? []).flatMap(({ positionLineNumber: line, positionColumn }) => {
        const text = model.getLineContent(line);
        const isTwice =
          text.startsWith(ADDED_END, positionColumn - 1) &&
          WHOLE_COMMENT.test(text.slice(0, positionColumn - 1));
        if (!isTwice) return [];
        const range = {
          startLineNumber: line,
          startColumn: positionColumn,
          endLineNumber: line,
          endColumn: positionColumn + ADDED_END.length,
        };
        return [{ range, text: null }];
      });
      if (added.length > 0) widget.executeEdits("endComments", added);
    });
  });
}
