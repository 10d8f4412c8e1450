import { createPlace } from "../../services/places.ts";

/** Null: the conversations. */
export const spacesPanePlace = createPlace<"drive" | "calendar" | null>(null);
/** The open conversation, with the message that began the open thread. */
export const channelPlace = createPlace<{ id: string; thread?: number } | null>(null);
