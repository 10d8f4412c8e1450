/** Leads to the one thing that a notice, a source or an address names, whichever module shows it. */

import { markedPlace } from "../app/suite/useMark.ts";
import { corePlace } from "../cloud/hostedGit/places.ts";
import { weekPlace } from "../comms/calendar/places.ts";
import { channelPlace, spacesPanePlace } from "../comms/spaces/places.ts";
import { boardPlace, designTabPlace, flowPlace } from "../design/places.ts";
import { isLocalKind, type Target, type TargetPlace } from "../lib/target.ts";
import {
  dashboardPlace,
  dataObjectPlace,
  dataTypePlace,
  dataViewPlace,
  dealPlace,
  financeViewPlace,
  hrViewPlace,
  incidentPlace,
  issuePlace,
  itProjectPlace,
  itViewPlace,
  obsViewPlace,
  opsViewPlace,
  processRunPlace,
  salesViewPlace,
  suitePlace,
} from "../manage/places.ts";
import { requestOpenAgent, requestOpenModule } from "../services/buses.ts";
import { cloudRequest } from "../services/controlPlane/client.ts";
import { isModuleVisible, MODULE_INFO, setToolShown } from "../services/modules/index.ts";
import { getWorkspaceRoot } from "../services/workspace/index.ts";
import { documentPlace, drivePlace } from "../team/drive/places.ts";
import { memberPlace, runTabPlace, workflowPlace } from "../team/run/places.ts";
import { coursePlace, varoTabPlace } from "../team/varo/places.ts";
import { openEditorTab } from "../workbench/index.ts";
import { showMainView } from "./mainView.ts";
import { requestCache } from "./requestCache.ts";

/**
 * The place is an empty object for local kinds, and its fields are optional, so handlers that read
 * them give defaults or accept undefined.
 */
type Show = (id: string, place: TargetPlace) => void;

/**
 * The run key is added only when a run is given. A "workflow" w1 sets { id: "w1" }; a
 * "workflow-run" r7 within w1 sets { id: "w1", run: "r7" }.
 */
const openWorkflow = (id: string, run?: string) => {
  memberPlace.set(null);
  runTabPlace.set("workflows");
  workflowPlace.set({ id, ...(run && { run }) });
};
/**
 * Clears the open document and changes the folder only: the view that the drive had is carried
 * over. A null folderId stands for no particular folder.
 */
const openFolder = (folderId: string | null) => {
  documentPlace.set(null);
  drivePlace.set({ view: drivePlace.get().view, folderId });
  spacesPanePlace.set("drive");
};
/**
 * The thread comes as text and is stored as a number, so "42" becomes 42. When it is absent or
 * empty the key is left out altogether.
 */
const openChannel = (id: string, thread?: string) => {
  spacesPanePlace.set(null);
  channelPlace.set({ id, ...(thread && { thread: Number(thread) }) });
};

/** The module's page shows its places as soon as it stands. */
const SHOW: Record<Target["kind"], Show> = {
  session: requestOpenAgent,
  "workspace-file"(path) {
    // The path is opened against the workspace root as it is at the time of the call.
    openEditorTab(path, getWorkspaceRoot());
    showMainView("editor");
  },
  "cloud-run": (id) => requestOpenAgent(`cloud:${id}`),
  member: (id) => memberPlace.set({ id, view: "chat" }),
  // A task is shown through the member it belongs to, named by within; its own id is used only for
  // the mark that showTarget sets.
  task: (_id, { within = "" }) => memberPlace.set({ id: within, view: "tasks" }),
  workflow: (id) => openWorkflow(id),
  "workflow-run": (id, { within = "" }) => openWorkflow(within, id),
  board: (id) => boardPlace.set(id),
  // The board is cleared first, so that one opened earlier isn't left set beside the flow.
  flow(id) {
    boardPlace.set(null);
    designTabPlace.set("flows");
    flowPlace.set(id);
  },
  channel: (id) => openChannel(id),
  message: (_id, { within = "", thread }) => openChannel(within, thread),
  // With a time the calendar gets that date; without one it gets null rather than an invalid date.
  event(_id, { at }) {
    weekPlace.set(at ? new Date(at) : null);
    spacesPanePlace.set("calendar");
  },
  folder: openFolder,
  // Leads to the folder that holds the file, or to null when none is named. The file itself is
  // pointed out by the mark that showTarget sets afterwards.
  file: (_id, { within }) => openFolder(within ?? null),
  document(id) {
    spacesPanePlace.set("drive");
    documentPlace.set(id);
  },
  issue(id, { within }) {
    suitePlace.set("it");
    // Without a project in the answer this becomes null, which also drops a project chosen
    // earlier.
    itProjectPlace.set(within ?? null);
    itViewPlace.set("board");
    issuePlace.set(id);
  },
  article(_id, { within }) {
    suitePlace.set("it");
    itProjectPlace.set(within ?? null);
    itViewPlace.set("articles");
  },
  deal(id) {
    suitePlace.set("sales");
    salesViewPlace.set("pipeline");
    dealPlace.set(id);
  },
  "spend-request"(_id, { within }) {
    suitePlace.set("finance");
    // Only "to_approve" is passed on. A missing within, or some other value, ends at "mine".
    financeViewPlace.set(within === "to_approve" ? within : "mine");
  },
  leave() {
    suitePlace.set("hr");
    hrViewPlace.set("leave");
  },
  checklist() {
    suitePlace.set("hr");
    hrViewPlace.set("checklists");
  },
  "process-run"(id) {
    suitePlace.set("ops");
    opsViewPlace.set("runs");
    processRunPlace.set(id);
  },
  incident(id) {
    suitePlace.set("observability");
    obsViewPlace.set("incidents");
    incidentPlace.set(id);
  },
  dashboard(id) {
    // A dashboard belongs to no suite here, so the suite is reset to null.
    suitePlace.set(null);
    dashboardPlace.set(id);
  },
  "data-object"(id, { within = "" }) {
    suitePlace.set("data");
    dataViewPlace.set("explore");
    dataTypePlace.set(within);
    dataObjectPlace.set(id);
  },
  "data-source"() {
    suitePlace.set("data");
    dataViewPlace.set("setup");
  },
  course(id) {
    varoTabPlace.set("training");
    coursePlace.set(id);
  },
  // Uses the id itself when the answer names no repository.
  repository: (id, { within = id }) => corePlace.set({ name: "repository", id: within }),
  pull(id) {
    // The id holds both parts: "r1/12" gives repository "r1" and pull 12.
    const [repository = "", number] = id.split("/");
    corePlace.set({ name: "repository", id: repository, pull: Number(number) });
  },
  automation: () => setToolShown("automations", true),
};

/** Fails with a sentence when the thing is gone, isn't shared with the user, or its module is switched off. */
export async function showTarget({ module, kind, id }: Target): Promise<void> {
  // Automations skip this test; their handler calls setToolShown instead. The other modules are
  // tested before a request is sent or a place is changed.
  if (module !== "automations" && !isModuleVisible(module)) {
    throw new Error(
      `This is in ${MODULE_INFO[module].label}, which is switched off under Settings › Modules.`,
    );
  }
  // URLSearchParams escapes the values, so an id with a slash such as "r1/12" travels as r1%2F12.
  const query = new URLSearchParams({ kind, id });
  // Waits for the answer before a place is touched: when the request fails, the error goes to the
  // caller and the window stays as it was. Local kinds need no request.
  const place = isLocalKind(kind) ? {} : await cloudRequest<TargetPlace>(`/v1/targets?${query}`);
  SHOW[kind](id, place);
  // A page that stands already may show it as it was before the news.
  void requestCache.invalidateQueries({ queryKey: ["cloud"] });
  markedPlace.set(id);
  // The places are set by now, so the module finds them when it opens. For "build" no module is
  // requested, and what the handler did has to be enough.
  if (module !== "build") requestOpenModule(module);
}
