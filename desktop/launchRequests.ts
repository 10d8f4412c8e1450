/** Folders, workspace files and deep links from outside; they may arrive before a page can take them. */
import { existsSync, statSync } from "node:fs";
import path from "node:path";
import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { deepLinkFromArgv, isLink, parseDeepLink } from "./deepLink.ts";
import { isWorkspaceFile, workspaceFromArgv } from "./workspaceFiles.ts";

export interface LaunchRequests {
  handleWorkspaceFile(file: string): void;
  handleDeepLink(rawUrl: string): void;
  handleArguments(args: readonly string[]): void;
  /** Held commands, the workspace file first. */
  takePending(): MenuCommand[];
}

const isFolder = (arg: string) => path.isAbsolute(arg) && existsSync(arg) && statSync(arg).isDirectory();

/** What a launch names that can't be opened, for whoever typed it. */
export function explainArguments(args: readonly string[]): string[] {
  return args
    .filter((arg) => !arg.startsWith("-") && !arg.includes("://") && !isWorkspaceFile(arg) && !isFolder(arg))
    .map((arg) =>
      existsSync(arg)
        ? `Tarnwick opens folders and .code-workspace files, not ${arg}.`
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
  const pending: { file?: MenuCommand; link?: MenuCommand } = {};

  function accept(kind: keyof typeof pending, command: MenuCommand): void {
    if (options.canDeliver()) {
      options.deliver(command);
    } else {
      pending[kind] = command;
      options.held();
    }
  }
  function handleWorkspaceFile(file: string): void {
    if (isWorkspaceFile(file)) accept("file", { command: "open-workspace-file", arg: path.resolve(file) });
  }
  function handleDeepLink(rawUrl: string): void {
    const command = parseDeepLink(rawUrl);
    if (command) accept("link", command);
  }
  function handleArguments(args: readonly string[]): void {
    // A link can end like a file's name and, read as a path, lead to any file.
    const places = args.filter((arg) => !isLink(arg));
    const file = workspaceFromArgv(places);
    const folder = places.find(isFolder);
    if (file) handleWorkspaceFile(file);
    else if (folder) accept("file", { command: "open-path", arg: folder });
    const link = deepLinkFromArgv(args);
    if (link) handleDeepLink(link);
  }
  function takePending(): MenuCommand[] {
    const taken = [pending.file, pending.link].filter((command) => command !== undefined);
    pending.file = undefined;
    pending.link = undefined;
    return taken;
  }
  return { handleWorkspaceFile, handleDeepLink, handleArguments, takePending };
}
