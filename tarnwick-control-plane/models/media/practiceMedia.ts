/*
 * Implements `MediaServer` without a network: sizes are computed, pictures drawn in this process,
 * and speaking fails with 503, in keeping with the null `voice`.
 */
import { failure } from "../../shared/errors.ts";
import type { MediaServer } from "./mediaServer.ts";
import { drawPracticePicture } from "./practicePicture.ts";

const LONG_SIDE = 1280;

/** Stands in while nothing is connected, so that boards and flows can be tried. */
export const practiceMedia: MediaServer = {
  name: "Tarnwick",
  images: [{ id: "practice-pictures", edits: false }],
  voice: null,
  sizeFor(_model, { width, height }) {
    // Keeps the shape: 400 by 300 is scaled by 3.2 to 1280 by 960.
    const scale = LONG_SIDE / Math.max(width, height);
    return { width: Math.round(width * scale), height: Math.round(height * scale) };
  },
  draw: ({ prompt, size, n }) =>
    Promise.all(Array.from({ length: n }, (_, index) => drawPracticePicture(prompt, size, index))),
  async speak() {
    throw failure(503, "Nothing is connected that can speak.");
  },
};
