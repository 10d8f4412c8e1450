import { createPlace } from "../../services/places.ts";

export const runTabPlace = createPlace<"team" | "hire" | "workflows" | "insights">("team");
export const memberPlace = createPlace<{ id: string; view: "chat" | "tasks" } | null>(null);
/** A workflow whose runs somebody asked to see from elsewhere in the window. */
export const workflowPlace = createPlace<{ id: string; run?: string } | null>(null);
