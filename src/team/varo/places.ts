/*
 * Keeps the chosen VARO tab and the opened course, null for none.
 */
import { createPlace } from "../../services/places.ts";

export const varoTabPlace = createPlace<"ask" | "training" | "computer">("ask");
export const coursePlace = createPlace<string | null>(null);
