import type { Workflow } from "../../lib/agentTeam/records.ts";
import { createPlace } from "../../services/places.ts";

export const runTabPlace = createPlace<"team" | "hire" | "workflows" | "insights">("team");
export const memberPlace = createPlace<{ id: string; view: "chat" | "tasks" } | null>(null);
/** Being edited; without a workflow, a new one. */
export const editorPlace = createPlace<{ workflow?: Workflow | undefined } | null>(null);
/** A workflow whose runs somebody asked to see from elsewhere in the window. */
export const workflowPlace = createPlace<{ id: string; run?: string } | null>(null);
