/** Commits, pushes and pull requests in one step, with the texts that they need. */
export * from "./attribution.ts";
export * from "./commitActions.ts";
export * from "./commitMessage.ts";
