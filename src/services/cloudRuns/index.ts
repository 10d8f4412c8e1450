/** Runs of agents in the cloud: their client, what a launch asks for first, and how they are described. */
export { getOriginRepoId } from "../git/repoId.ts";
export * from "./checkout.ts";
export * from "./display.ts";
export * from "./handOff.ts";
export * from "./preferences.ts";
export * from "./sessions.ts";
export * from "./spendLimit.ts";
export * from "./steps.ts";
