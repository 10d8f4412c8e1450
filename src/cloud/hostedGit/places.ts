/*
 * Declares the hosted git screens and the place that starts at "repositories".
 */
import { createPlace } from "../../services/places.ts";

export type CoreScreen =
  | { name: "repositories" | "search" | "keys" | "services" }
  | { name: "repository"; id: string; pull?: number };

export const corePlace = createPlace<CoreScreen>({ name: "repositories" });
