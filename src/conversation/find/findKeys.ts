/*
 * Turns Enter, Shift+Enter and Escape in a search field into steps and closing, and leaves other
 * keys untouched.
 */
import type { KeyboardEvent } from "react";

interface Actions {
  onStep(by: 1 | -1): void;
  onClose(): void;
}

/** Keys of a search field. */
export const findKeys =
  ({ onStep, onClose }: Actions) =>
  (event: KeyboardEvent): void => {
    if (event.key === "Enter") onStep(event.shiftKey ? -1 : 1);
    else if (event.key === "Escape") onClose();
    else return;
    event.preventDefault();
  };
