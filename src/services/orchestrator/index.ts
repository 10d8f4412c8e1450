/** Client of the local service: agent sessions, memory, and everything done in a folder. */
export * from "./baseUrl.ts";
export * from "./changeFile.ts";
export * from "./commands.ts";
export * from "./fileChanges.ts";
export * from "./folderWatch.ts";
export { hasStatus, ServiceError } from "./http.ts";
export * from "./memory.ts";
export * from "./sessions.ts";
export * from "./workspace.ts";
