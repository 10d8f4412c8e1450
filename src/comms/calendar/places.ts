import { createPlace } from "../../services/places.ts";

/** A day of the week that is shown; null: today. */
export const weekPlace = createPlace<Date | null>(null);
