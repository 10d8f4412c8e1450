const leftOf = (element: Element) => element.getBoundingClientRect().left;

/** Of the threads side by side a key of the window is meant for the one with the focus, else for the first. */
export function isKeyFor(part: Element | null, { target }: KeyboardEvent): boolean {
  const withFocus = target instanceof Element ? target.closest(".thread") : null;
  const shown = [...document.querySelectorAll(".thread")].filter((thread) => thread.checkVisibility());
  const first = shown.sort((a, b) => leftOf(a) - leftOf(b))[0];
  return part?.closest(".thread") === (withFocus ?? first);
}
