import { createPlace } from "../services/places.ts";
import type { UnsavedFlow } from "./flows/session/flowSession.ts";

export const designTabPlace = createPlace<"studio" | "flows" | "boards" | "images">("studio");
export const boardPlace = createPlace<string | null>(null);
/** The saved flow that is open. */
export const flowPlace = createPlace<string | null>(null);
/** What its editor was left with. */
export const unsavedFlowPlace = createPlace<UnsavedFlow | null>(null);
