/** MCP servers: what is declared, and what the local service makes of it. */

export * from "./brand.ts";
export * from "./config.ts";
export * from "./editConfig.ts";
export * from "./orgVerdicts.ts";
export * from "./references.ts";
export * from "./secrets.ts";
export * from "./serverTexts.ts";
export * from "./service.ts";
export * from "./signIn.ts";
export * from "./toolNames.ts";
