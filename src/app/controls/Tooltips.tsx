/**
 * Tooltips for everything that carries `data-tip`, drawn once for the whole window.
 *
 * An element says `data-tip="Hide sidebar"`, and `data-tip-side="right"` where the tip would cover its
 * neighbours. Pointing at it or reaching it by keyboard shows the tip after a moment; the next one then
 * follows at once.
 */
import { useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { withKeyNames } from "../../lib/keyNames.ts";
import { toPagePixels, viewSize } from "../popup/measure.ts";
import { type Box, placePopup } from "../popup/place.ts";
import "./tooltips.css";

/**
 * Milliseconds. After `hide` has unlinked a tip, an element reached less than 400 ms later gets
 * its tip with a delay of 0 instead of 500.
 */
const FIRST_DELAY = 500;
const WARM_TIME = 400;
const TIP_ID = "tooltip";

interface Tip {
  text: string;
  side?: "right";
  anchor: Box;
}

/**
 * Keeps the one tip there is; `followPointer` decides when it changes, and its return value is the
 * clean-up of the effect.
 */
export function Tooltips() {
  const [tip, setTip] = useState<Tip | null>(null);
  useEffect(() => followPointer(setTip), []);
  if (!tip) return null;
  // Runs as a ref, once the element is in the page, for its size has to be measured before a place
  // can be found.
  const place = (element: HTMLElement | null) => {
    if (!element) return;
    const { left, top } = placePopup(
      tip.anchor,
      { width: element.offsetWidth, height: element.offsetHeight },
      viewSize(),
      { side: tip.side, gap: 6 },
    );
    element.style.translate = `${left}px ${top}px`;
  };
  return createPortal(
    <div key={tip.text} ref={place} id={TIP_ID} role="tooltip" className="tooltip">
      {tip.text}
    </div>,
    document.body,
  );
}

/**
 * Listens on the whole page and reports a tip or null. `target` is the element in hand, whose tip
 * may still be waiting for `timer`.
 */
function followPointer(show: (tip: Tip | null) => void): () => void {
  let target: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastHidden = 0;

  const hide = () => {
    clearTimeout(timer);
    // Removes the description only if `reveal` has set it; an element's own one stays.
    if (target?.getAttribute("aria-describedby") === TIP_ID) {
      target.removeAttribute("aria-describedby");
      lastHidden = Date.now();
    }
    target = null;
    show(null);
  };
  const reveal = () => {
    const tipText = target?.dataset.tip;
    if (!target?.isConnected || !tipText) return;
    const text = withKeyNames(tipText);
    // No link where the element has a description already or its label says the same, or the tip
    // would be read twice.
    if (!target.hasAttribute("aria-describedby") && target.ariaLabel !== text)
      target.setAttribute("aria-describedby", TIP_ID);
    show({
      text,
      side: target.dataset.tipSide === "right" ? "right" : undefined,
      anchor: toPagePixels(target.getBoundingClientRect()),
    });
  };
  const enter = (event: Event) => {
    const next = event.target instanceof Element ? event.target.closest<HTMLElement>("[data-tip]") : null;
    // Moving between children of the same element keeps its tip.
    if (next === target) return;
    hide();
    // Focus that came from a click shows no tip, as `:focus-visible` doesn't match there.
    if (!next || (event.type === "focusin" && !next.matches(":focus-visible"))) return;
    target = next;
    timer = setTimeout(reveal, Date.now() - lastHidden < WARM_TIME ? 0 : FIRST_DELAY);
  };

  const hiding = ["pointerdown", "keydown", "wheel", "focusout", "blur"] as const;
  document.addEventListener("pointerover", enter);
  document.addEventListener("focusin", enter);
  // Caught in the capture phase, so a handler that stops the event further down can't keep the tip
  // open.
  for (const type of hiding) window.addEventListener(type, hide, true);
  return () => {
    hide();
    document.removeEventListener("pointerover", enter);
    document.removeEventListener("focusin", enter);
    for (const type of hiding) window.removeEventListener(type, hide, true);
  };
}
