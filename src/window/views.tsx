/** The pages of the modules and tools. The home view is not among them: it belongs to "build". */
import type { ComponentType } from "react";
import type { ModuleId, ToolId } from "../services/modules/index.ts";
import { openFromAgents } from "./openFromAgents.ts";
import { whenOpened } from "./whenOpened.tsx";

/**
 * PAGES needs an entry for each PageId, so an id added to ModuleId or ToolId fails the type check
 * until it has a page below.
 */
export type PageId = Exclude<ModuleId, "build"> | ToolId;
export type ViewId = "home" | PageId;

/**
 * These four are made once, outside any render: each call of whenOpened gives a new component
 * type, and React would unmount the page and lose its state if that happened while rendering.
 */
const ConnectPage = whenOpened(async () => (await import("../connect/index.ts")).ConnectPage);
const SpacesPage = whenOpened(async () => (await import("../comms/spaces/index.ts")).SpacesPage);
const Calendar = whenOpened(async () => (await import("../comms/calendar/index.ts")).CalendarWeek);
const Drive = whenOpened(async () => (await import("../team/drive/index.ts")).DriveBrowser);

export const PAGES: Record<PageId, ComponentType> = {
  connect: () => <ConnectPage onOpenFile={openFromAgents} />,
  chat: whenOpened(async () => (await import("../comms/chat/index.ts")).ChatPage),
  run: whenOpened(async () => (await import("../team/run/index.ts")).RunPage),
  design: whenOpened(async () => (await import("../design/index.ts")).DesignPage),
  // SpacesPage gets both as components, not as elements or modules, so the code of either is
  // fetched only once it is rendered.
  spaces: () => <SpacesPage Drive={Drive} Calendar={Calendar} />,
  manage: whenOpened(async () => (await import("../manage/index.ts")).ManagePage),
  varo: whenOpened(async () => (await import("../team/varo/index.ts")).VaroPanel),
  core: whenOpened(async () => (await import("../cloud/hostedGit/index.ts")).CorePage),
  automations: whenOpened(async () => (await import("../cloud/automations/index.ts")).AutomationsPage),
  mail: whenOpened(async () => (await import("../comms/mail/index.ts")).MailPage),
};
