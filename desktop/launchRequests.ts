/** Folders, files and deep links from outside; they may arrive before a page can take them. */
import { existsSync, statSync } from "node:fs";
import path from "node:path";
import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { repositoryOf } from "../system/repositoryOf.ts";
import { deepLinkFromArgv, isLink, parseDeepLink } from "./deepLink.ts";
import { isWorkspaceFile, workspaceFromArgv } from "./workspaceFiles.ts";

export interface LaunchRequests {
  handleDeepLink(rawUrl: string): void;
  handleArguments(args: readonly string[]): void;
  /** Held commands, the folder or workspace first. */
  takePending(): MenuCommand[];
}

const statsOf = (arg: string) => (path.isAbsolute(arg) && existsSync(arg) ? statSync(arg) : null);
const isFolder = (arg: string) => statsOf(arg)?.isDirectory() ?? false;
const isFile = (arg: string) => statsOf(arg)?.isFile() ?? false;

/** What a launch names that can't be opened, for whoever typed it. */
export function explainArguments(args: readonly string[]): string[] {
  const isKnown = (arg: string) =>
    arg.startsWith("-") || isLink(arg) || isWorkspaceFile(arg) || isFolder(arg) || isFile(arg);
  return args
    .filter((arg) => !isKnown(arg))
    .map((arg) =>
      existsSync(arg) || arg.includes("://")
        ? `Tarnwick opens files and folders of this computer, not ${arg}.`
        : `There is no ${arg}.`,
    );
}

export function createLaunchRequests(options: {
  canDeliver: () => boolean;
  deliver: (command: MenuCommand) => void;
  /** Something is held: a window is needed that will take it. */
  held: () => void;
}): LaunchRequests {
  /** The newest of each kind. */
  const pending: { place?: MenuCommand; files?: MenuCommand; link?: MenuCommand } = {};

  function accept(kind: keyof typeof pending, command: MenuCommand): void {
    if (options.canDeliver()) {
      options.deliver(command);
    } else {
      pending[kind] = command;
      options.held();
    }
  }
  function handleDeepLink(rawUrl: string): void {
    const command = parseDeepLink(rawUrl);
    if (command) accept("link", command);
  }
  function handleArguments(args: readonly string[]): void {
    // A link can end like a file's name and, read as a path, lead to any file.
    const places = args.filter((arg) => !isLink(arg));
    const workspace = workspaceFromArgv(places);
    const folder = places.find(isFolder);
    if (workspace) accept("place", { command: "open-workspace-file", arg: path.resolve(workspace) });
    else if (folder) accept("place", { command: "open-path", arg: folder });
    const files = places.filter((arg) => isFile(arg) && !isWorkspaceFile(arg));
    const opened = files.map((file) => ({ path: file, project: repositoryOf(path.dirname(file)) }));
    if (opened.length > 0) accept("files", { command: "open-files", arg: opened });
    const link = deepLinkFromArgv(args);
    if (link) handleDeepLink(link);
  }
  function takePending(): MenuCommand[] {
    const { place, files, link } = pending;
    pending.place = undefined;
    pending.files = undefined;
    pending.link = undefined;
    return [place, files, link].filter((command) => command !== undefined);
  }
  return { handleDeepLink, handleArguments, takePending };
}
