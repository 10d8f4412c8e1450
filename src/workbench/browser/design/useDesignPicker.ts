/*
 * Joins the picker in the visited page, the narration and the agent chat in one hook. React holds
 * just the flags, the words and the note, while the picked elements live in the page until send
 * reads them out. Picking has to be on before drawing can start, since the draw script needs the
 * installed picker.
 */
import { useEffect, useState } from "react";
import { addToChat } from "../../../services/addToChat.ts";
import type { PageFrame } from "../pageFrame.ts";
import { buildDesignChangePrompt } from "./changeRequest.ts";
import { type PageSelection, readSelection } from "./pageSelection.ts";
import {
  DESIGN_PICKER_OFF_SCRIPT,
  DESIGN_PICKER_SCRIPT,
  READ_DESIGN_SELECTION_SCRIPT,
  toggleDrawScript,
} from "./pickerPage.ts";
import { useNarration } from "./useNarration.ts";

/** Pointing at elements of the page and asking an agent to change them. */
export function useDesignPicker(page: PageFrame | null, url: string) {
  const [picking, setPicking] = useState(false);
  const [drawing, setDrawing] = useState(false);
  const [note, setNote] = useState("");
  const narration = useNarration(setNote);

  // With its page the picker is gone too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    setPicking(false);
    setDrawing(false);
    setNote("");
  }, [url]);

  const run = async (script: string) => page?.run(script);
  const togglePicking = async () => {
    const next = !picking;
    if (!next) narration.stop();
    setDrawing(false);
    try {
      await run(next ? DESIGN_PICKER_SCRIPT : DESIGN_PICKER_OFF_SCRIPT);
      // Set after the script has run, so the button doesn't show a picker that the page refused.
      setPicking(next);
    } catch {
      setPicking(false);
      if (next) setNote("This page doesn't let its elements be picked.");
    }
  };
  // Takes the page's own answer as the new state; a failed script counts as not drawing.
  const toggleDrawing = async () =>
    setDrawing(Boolean(await run(toggleDrawScript(!drawing)).catch(() => false)));

  const send = async () => {
    let selection: PageSelection;
    try {
      // With no page the result is undefined, and its text is no JSON, so this case ends in the
      // catch as well.
      selection = readSelection(String(await run(READ_DESIGN_SELECTION_SCRIPT)));
    } catch {
      setNote("Could not read the selection from this page.");
      return;
    }
    const { items, strokes } = selection;
    // Strokes count like elements, so a drawing alone can be sent; two elements and one stroke
    // give "Sent 3 selections".
    const count = items.length + strokes.length;
    if (count === 0) {
      setNote("Click an element or draw on the page first (shift-click to add more).");
      return;
    }
    narration.stop();
    addToChat(buildDesignChangePrompt(url, items, narration.text, strokes));
    // Just the words are cleared. Elements and strokes stay in the page, and another send includes
    // them again.
    narration.setText("");
    setNote(`Sent ${count} selection${count === 1 ? "" : "s"} to the agent chat.`);
  };
  return { picking, drawing, note, narration, togglePicking, toggleDrawing, send };
}

export type DesignPickerState = ReturnType<typeof useDesignPicker>;
