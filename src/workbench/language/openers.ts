/** Where each code editor opens the files that a definition leads to. */
import type { editor } from "monaco-editor";
import type { FileRequest } from "../../app/documents/filePlaces.ts";

export type OpenFile = (request: FileRequest) => void;

const openers = new WeakMap<editor.ICodeEditor, OpenFile>();

export const setOpener = (widget: editor.ICodeEditor, open: OpenFile): void => void openers.set(widget, open);
export const openerOf = (widget: editor.ICodeEditor): OpenFile | undefined => openers.get(widget);
