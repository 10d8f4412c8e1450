/** The pages of the modules and tools. The home view is not among them: it belongs to "build". */
import { type ComponentType, lazy, Suspense } from "react";
import { ChatPage } from "../comms/chat/index.ts";
import { ConnectPage } from "../connect/index.ts";
import type { ModuleId, ToolId } from "../services/modules/index.ts";
import { openFromAgents } from "./openFromAgents.ts";

export type PageId = Exclude<ModuleId, "build"> | ToolId;
export type ViewId = "home" | PageId;

const AutomationsPage = lazy(async () => ({
  default: (await import("../cloud/automations/index.ts")).AutomationsPage,
}));
const CorePage = lazy(async () => ({ default: (await import("../cloud/hostedGit/index.ts")).CorePage }));
const DesignPage = lazy(async () => ({ default: (await import("../design/index.ts")).DesignPage }));
const MailPage = lazy(async () => ({ default: (await import("../comms/mail/index.ts")).MailPage }));
const ManagePage = lazy(async () => ({ default: (await import("../manage/index.ts")).ManagePage }));
const RunPage = lazy(async () => ({ default: (await import("../team/run/index.ts")).RunPage }));
const VaroPanel = lazy(async () => ({ default: (await import("../team/varo/index.ts")).VaroPanel }));
const SpacesPage = lazy(async () => ({ default: (await import("../comms/spaces/index.ts")).SpacesPage }));

const CalendarWeek = lazy(async () => ({
  default: (await import("../comms/calendar/index.ts")).CalendarWeek,
}));
const DriveBrowser = lazy(async () => ({
  default: (await import("../team/drive/index.ts")).DriveBrowser,
}));
/** These wait by themselves: the page around them stays. */
const Drive = () => (
  <Suspense>
    <DriveBrowser />
  </Suspense>
);
const Calendar = () => (
  <Suspense>
    <CalendarWeek />
  </Suspense>
);

/** A module that gets its page here is also added to `BUILT` in src/services/modules/catalog.ts. */
export const PAGES: Partial<Record<PageId, ComponentType>> = {
  connect: () => <ConnectPage onOpenFile={openFromAgents} />,
  chat: ChatPage,
  run: () => (
    <Suspense>
      <RunPage />
    </Suspense>
  ),
  design: () => (
    <Suspense>
      <DesignPage />
    </Suspense>
  ),
  spaces: () => (
    <Suspense>
      <SpacesPage Drive={Drive} Calendar={Calendar} />
    </Suspense>
  ),
  manage: () => (
    <Suspense>
      <ManagePage />
    </Suspense>
  ),
  varo: () => (
    <Suspense>
      <VaroPanel />
    </Suspense>
  ),
  core: () => (
    <Suspense>
      <CorePage />
    </Suspense>
  ),
  automations: () => (
    <Suspense>
      <AutomationsPage />
    </Suspense>
  ),
  mail: () => (
    <Suspense>
      <MailPage />
    </Suspense>
  ),
};
