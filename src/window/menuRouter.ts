/** What each command of the shell does in this window. */
import { connectToServer } from "../app/signIn/teamServer.tsx";
import type { MenuCommand, OpenedFile } from "../lib/bridgeTypes.ts";
import { readTargetLink } from "../lib/target.ts";
import { requestDockTool, requestNewAgent, requestOpenAgent, requestOpenModule } from "../services/buses.ts";
import type { McpServerDef } from "../services/mcp/index.ts";
import { isModuleVisible } from "../services/modules/index.ts";
import { requestRemoteOpen } from "../services/remote/index.ts";
import { openFolder, openRepository } from "../services/repos/index.ts";
import {
  addFoldersFromDialog,
  closeWorkspace,
  openWorkspaceFile,
  openWorkspaceFromPicker,
  saveWorkspaceAs,
} from "../services/workspace/index.ts";
import { openTerminal } from "./editorLayout/editorPanes.ts";
import { agreesToLink } from "./linkQuestions.tsx";
import { getMainView, showMainView } from "./mainView.ts";
import { openFiles } from "./openFiles.ts";
import { cloneFromLink, openRemoteFromLink } from "./openLinks.ts";
import { showTarget } from "./showTarget.ts";

/** The one view switch that commands need; the rest reaches the view over its buses. */
export interface WindowViews {
  showSettings(): void;
}

/**
 * Arguments arrive as unknown, so an action has to test or cast its own. What it returns matters:
 * routeMenuCommand awaits it and looks for an `error` text in it.
 */
type Action = (arg: unknown, views: WindowViews) => unknown;

const isText = (value: unknown): value is string => typeof value === "string";
/**
 * Null stands for a missing object, a missing member, one that isn't text and an empty text alike.
 * So `{ ref: "" }` and `{}` give the same answer, and callers need a single test.
 */
const textOf = (value: unknown, key: string): string | null => {
  const member = (value as Record<string, unknown> | null | undefined)?.[key];
  return isText(member) && member ? member : null;
};

/**
 * The Record type demands an entry for each command that the bridge types know, so a new command
 * has to be given its action here.
 */
const ACTIONS: Record<MenuCommand["command"], Action> = {
  "new-agent": () => requestNewAgent(),
  "open-folder": () => openFolder(),
  "open-path": (path) => isText(path) && openRepository(path),
  "open-workspace": () => openWorkspaceFromPicker(),
  "open-workspace-file": (file) => isText(file) && openWorkspaceFile(file),
  "open-files": (files) => openFiles(files as OpenedFile[]),
  "add-folder": () => addFoldersFromDialog(),
  "save-workspace-as": () => saveWorkspaceAs(),
  "close-workspace": () => closeWorkspace(),
  "new-terminal": () => (getMainView() === "editor" ? openTerminal() : requestDockTool("terminal")),
  "new-browser": () => requestDockTool("browser"),
  "open-editor": () => showMainView("editor"),
  "open-agent": (id) => isText(id) && requestOpenAgent(id),
  "open-module": (id) => {
    if (!isText(id)) return;
    // Thrown inside the async routeMenuCommand, this becomes a rejection of its promise, with the
    // text as the message.
    if (!isModuleVisible(id)) throw new Error(`There is no module “${id}” here, or it is switched off.`);
    requestOpenModule(id);
  },
  "show-target": (link) => {
    // `target` is false for an argument that isn't text; showTarget runs only for a link that
    // could be read.
    const target = isText(link) && readTargetLink(link);
    return target && showTarget(target);
  },
  "install-mcp": async (arg) => {
    const name = textOf(arg, "name")?.trim();
    // A name of nothing but spaces is empty after the trim and ends here, before the install code
    // is loaded.
    if (!name) return;
    const { installMcpFromLink } = await import("../connect/server/installLink.ts");
    return installMcpFromLink(name, (arg as { def: McpServerDef }).def);
  },
  "use-team-server": (address) => isText(address) && connectToServer(address),
  settings: (_arg, views) => views.showSettings(),
  "open-remote-repo": (arg) => {
    const [owner, repo] = [textOf(arg, "owner"), textOf(arg, "repo")];
    // Both names are needed, the ref isn't: without one, an empty text is passed on. The promise
    // is returned so that its failure reaches routeMenuCommand.
    return owner && repo && openRemoteFromLink(owner, repo, textOf(arg, "ref") ?? "");
  },
  "open-ssh": (arg) => {
    const host = textOf(arg, "host");
    if (host) requestRemoteOpen(host, textOf(arg, "folder") ?? "");
  },
  "clone-url": (arg) => {
    const url = textOf(arg, "url");
    // Here a missing ref has to be undefined, not null, because the branch is an optional
    // parameter.
    return url && cloneFromLink(url, textOf(arg, "ref") ?? undefined);
  },
};

/** Unknown commands, and arguments of another shape, are ignored. Answers when the action is done. */
export async function routeMenuCommand(command: MenuCommand, views: WindowViews): Promise<void> {
  // The question comes before the action, so a refused or dropped link has no effect and raises no
  // error.
  if (!(await agreesToLink(command))) return;
  // A command from a shell that knows more than this window finds no entry; the result is then
  // undefined, and textOf turns that into null.
  const result = await ACTIONS[command.command]?.(command.arg, views);
  const failure = textOf(result, "error");
  // A result such as `{ error: "cancelled" }` ends quietly, since the user chose it. Any other
  // error text is thrown for the caller to show.
  if (failure && failure !== "cancelled") throw new Error(failure);
}
