/** The model catalog and what the user has chosen from it. */
export { BUILTIN_MODEL_GROUPS, DEFAULT_MODEL_ID, MODEL_SPECS } from "./builtinCatalog.ts";
export {
  addCustomModel,
  allModels,
  catalogGroups,
  findModel,
  ingestRemoteModelCatalog,
  isPracticeCatalog,
  loadCustomModels,
  modelGroupsWithCustom,
  removeCustomModel,
} from "./catalog.ts";
export * from "./contextSize.ts";
export * from "./effort.ts";
export * from "./requests.ts";
export * from "./selection.ts";
export * from "./servedModels.ts";
export * from "./specs.ts";
export type * from "./types.ts";
export * from "./visibility.ts";
