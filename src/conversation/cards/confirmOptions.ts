/*
 * Decides which answers a permission card offers: the request's own, or the usual four if it
 * brings none or an empty list.
 */
import type { ConfirmOption } from "../../lib/sessionEvents.ts";
import type { ConfirmCard } from "../rows/types.ts";

/**
 * The order matters: PermissionCard highlights the first one and names it beside the shortcut.
 */
const DEFAULT_OPTIONS: readonly ConfirmOption[] = [
  { label: "Allow", choice: "once" },
  { label: "Allow for session", choice: "session" },
  { label: "Always allow", choice: "always" },
  { label: "Skip", choice: "skip" },
];

/** The first is the one that most people choose. */
export const confirmOptions = ({ options }: ConfirmCard): readonly ConfirmOption[] =>
  options?.length ? options : DEFAULT_OPTIONS;
