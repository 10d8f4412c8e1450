import { standardKeymap } from "@codemirror/commands";
import { EditorState } from "@codemirror/state";
import { EditorView, keymap, placeholder } from "@codemirror/view";
import { type RefObject, useEffect, useRef } from "react";
import * as Y from "yjs";
import { LOCAL } from "../sync/docSync.ts";
import { applyFormatting, type FormatAction } from "./formatting.ts";
import { bindSharedText } from "./sharedTextBinding.ts";
import { applyTextDiff } from "./textDiff.ts";
import "./textPane.css";

interface TextPaneProps {
  text: Y.Text;
  /** Set while the pane is there. */
  view: RefObject<EditorView | null>;
}

/**
 * The plain text, for writing. It draws only the lines in sight, so long texts stay quick, and takes over what others
 * write without moving the cursor or disturbing an input method.
 */
export function TextPane({ text, view }: TextPaneProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!place.current) return;
    // What others have written is theirs to take back.
    const undo = new Y.UndoManager(text, { trackedOrigins: new Set([LOCAL]), captureTimeout: STEP_MS });
    const opened = new EditorView({
      parent: place.current,
      doc: text.toString(),
      extensions: [
        // Other line ends count as characters, as they do in the shared text.
        EditorState.lineSeparator.of("\n"),
        EditorView.clipboardInputFilter.of((pasted) => pasted.replace(/\r\n?/g, "\n")),
        bindSharedText(text, undo),
        keysFor(text, undo),
        keymap.of(standardKeymap),
        EditorView.lineWrapping,
        EditorView.perLineTextDirection.of(true),
        EditorView.contentAttributes.of({ "aria-label": "Text", spellcheck: "true" }),
        placeholder("Start writing… Markdown works: # heading, **bold**, - list"),
      ],
    });
    view.current = opened;
    opened.focus();
    return () => {
      view.current = null;
      opened.destroy();
      undo.destroy();
    };
  }, [text, view]);
  return <div ref={place} className="doc-text" />;
}

const FORMAT_KEYS: Record<string, FormatAction> = { b: "bold", i: "italic", k: "link" };

const STEP_MS = 500;

const keysFor = (text: Y.Text, undo: Y.UndoManager) =>
  EditorView.domEventHandlers({
    /** A composed word is one step, however many readings it went through. */
    compositionstart() {
      undo.stopCapturing();
      undo.captureTimeout = Number.POSITIVE_INFINITY;
    },
    compositionend() {
      // The input method's last change arrives after this event.
      setTimeout(() => {
        undo.stopCapturing();
        undo.captureTimeout = STEP_MS;
      });
    },
    keydown(event, view) {
      if (!(event.metaKey || event.ctrlKey) || event.altKey) return false;
      const key = event.key.toLowerCase();
      const format = FORMAT_KEYS[key];
      if (format) formatSelection(view, text, format);
      else if (key === "y" || (key === "z" && event.shiftKey)) undo.redo();
      else if (key === "z") undo.undo();
      else return false;
      // The window has other uses for some of these keys.
      event.stopPropagation();
      event.preventDefault();
      return true;
    },
    /** From the menus of the window and of the browser. */
    beforeinput({ inputType }) {
      if (inputType === "historyUndo") undo.undo();
      else if (inputType === "historyRedo") undo.redo();
      else return false;
      return true;
    },
  });

export function formatSelection(view: EditorView, text: Y.Text, action: FormatAction): void {
  const { from, to } = view.state.selection.main;
  const formatted = applyFormatting(view.state.doc.toString(), from, to, action);
  writeText(text, formatted.text);
  view.dispatch({ selection: { anchor: formatted.start, head: formatted.end }, scrollIntoView: true });
  view.focus();
}

/** The whole text anew; only what differs is changed. */
export const writeText = (text: Y.Text, next: string): void =>
  text.doc?.transact(() => applyTextDiff(text, next), LOCAL);
