/** The modules of the sidebar: what there is, and what this user sees. */
export * from "./access.ts";
export * from "./catalog.ts";
export * from "./sync.ts";
