import { type RefObject, useEffect, useRef } from "react";
import { createPlace } from "../../services/places.ts";
import { usePlace } from "../usePlace.ts";
import "./mark.css";

const SHOWN_MS = 3000;

/** The id of what a link has just led to. */
export const markedPlace = createPlace<string | null>(null);

interface Mark<E> {
  ref: RefObject<E | null>;
  "data-marked"?: true;
}

/** For the row of a list: brings it into sight and marks it for a moment when a link has led to it. */
export function useMark<E extends HTMLElement = HTMLLIElement>(id: string): Mark<E> {
  const [marked, setMarked] = usePlace(markedPlace);
  const ref = useRef<E>(null);
  const isMarked = marked === id;
  useEffect(() => {
    if (!isMarked) return;
    ref.current?.scrollIntoView({ block: "center" });
    const timer = setTimeout(() => setMarked(null), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isMarked, setMarked]);
  return { ref, ...(isMarked && { "data-marked": true }) };
}
