/** Models on this computer, and the one way to an answer from them or from the cloud's. */
export * from "./deviceSettings.ts";
export * from "./modelIds.ts";
export * from "./servers.ts";
export * from "./streamReply.ts";
export * from "./workspaceAnswer.ts";
export type { WorkspaceSourceEntry } from "./workspaceSources.ts";
