import { createPlace } from "../services/places.ts";

export const designTabPlace = createPlace<"studio" | "flows" | "boards" | "images">("studio");
export const boardPlace = createPlace<string | null>(null);
/** The saved flow that is open. */
export const flowPlace = createPlace<string | null>(null);
