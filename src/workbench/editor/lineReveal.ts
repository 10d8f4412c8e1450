import { isFocusLost } from "../../app/lostFocus.ts";

/** The user wants to go on in the text, perhaps at a line; a new object asks for it again. */
export interface LineReveal {
  /** From 1. */
  line?: number | undefined;
  column?: number | undefined;
  /** When, by the page's own clock. */
  askedAt: number;
}

export const revealAt = (line?: number, column?: number): LineReveal => ({
  line,
  column,
  askedAt: performance.now(),
});

/** Whoever is writing in one file goes on in the one that takes its place, which may have to be read first. */
export const goOnWriting = (): LineReveal | undefined =>
  isFocusLost() || document.activeElement?.closest(".fview") ? revealAt() : undefined;

let lastInput = 0;
const noteInput = ({ type }: Event) => {
  // A key that meets nothing yet was meant for the text.
  if (type !== "keydown" || !isFocusLost()) lastInput = performance.now();
};
for (const event of ["keydown", "pointerdown"]) globalThis.window?.addEventListener(event, noteInput, true);

/** A large file takes its time: by then the user may be typing elsewhere, and must not be taken away from there. */
export const isStillWanted = ({ askedAt }: LineReveal): boolean => askedAt >= lastInput;
