/** Client of the cloud control plane: models, workspace services and usage. */
export * from "./analytics.ts";
export * from "./chat.ts";
export * from "./client.ts";
export * from "./codeIndex.ts";
export * from "./feedback.ts";
export * from "./foldImages.ts";
export * from "./memories.ts";
export * from "./models.ts";
export * from "./sseDeltas.ts";
export * from "./tab.ts";
export * from "./usagePools.ts";
