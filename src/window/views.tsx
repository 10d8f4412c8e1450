/** The pages of the modules and tools. The home view is not among them: it belongs to "build". */
import type { ComponentType } from "react";
import type { ModuleId, ToolId } from "../services/modules/index.ts";

export type PageId = Exclude<ModuleId, "build"> | ToolId;
export type ViewId = "home" | PageId;

/** A module that gets its page here is also added to `BUILT` in src/services/modules/catalog.ts. */
export const PAGES: Partial<Record<PageId, ComponentType>> = {};

/** Whether the home view has a composer that takes commands; nothing offers them before. */
export const HAS_COMPOSER: boolean = false;
