/** The user's repositories: which there are, which one is selected, how new ones get here. */
export * from "./clone.ts";
export * from "./list.ts";
export * from "./names.ts";
export * from "./recent.ts";
export * from "./registry.ts";
export * from "./selection.ts";
export * from "./status.ts";
