/** Where this window works: the active root, its change bus, and the multi-folder workspace. */
export * from "./changes.ts";
export * from "./root.ts";
