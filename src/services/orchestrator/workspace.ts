import { pathOnHost } from "../../lib/folderAddress.ts";
import type { GitOrder } from "../../lib/gitOrders.ts";
import {
  type CommandResult,
  type ExecRequest,
  type FileContent,
  type FileStyle,
  MAX_FILES_AT_ONCE,
  type TreeEntry,
  type UserCommandEvent,
} from "../../lib/orchestratorApi.ts";
import { notifyWorkspaceChanged } from "../workspace/changes.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { onceStarted, serviceFor } from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, hasStatus, type ServiceError, sendJson } from "./http.ts";
import { isVirtualRoot, virtualFiles } from "./virtualFiles.ts";

/** An explicit "" is an answer too: the service's own first root, not the active one. */
const effectiveRoot = (root: string | undefined) => root ?? getWorkspaceRoot();

const fileQuery = (path: string, root: string) =>
  `?path=${encodeURIComponent(path)}${root ? `&root=${encodeURIComponent(root)}` : ""}`;

/** Asks the service on the folder's computer about one of its files. */
function getFromFolder(resource: string, path: string, at: string, signal?: AbortSignal): Promise<Response> {
  const { base, root } = serviceFor(at);
  return callService(`/v1/workspace/${resource}${fileQuery(path, root)}`, { signal }, base);
}

/** Calls the service of a folder with a body, in which the folder's address becomes its path there. */
function sendToFolder<Body extends { root: string }>(
  method: "POST" | "PUT",
  resource: string,
  body: Body,
  signal?: AbortSignal,
): Promise<Response> {
  const { base, root } = serviceFor(body.root);
  return sendJson(method, `/v1/workspace/${resource}`, { ...body, root }, signal, base);
}

/** Views read a folder as soon as it opens: their calls wait until the service knows it. */
const registrations = new Set<Promise<unknown>>();
export const foldersKnown = () => Promise.all(registrations);

/** Lets the service work in a folder. Never fails: the calls that follow report what is wrong. */
export async function registerRoot(root: string): Promise<void> {
  if (!root) return;
  const registration = onceStarted(async () => sendToFolder("POST", "roots", { root })).catch(
    () => undefined,
  );
  registrations.add(registration);
  await registration;
  registrations.delete(registration);
}

/** The direct children of a folder, in the service's order. */
export async function listTree(path = "", root?: string): Promise<TreeEntry[]> {
  const at = effectiveRoot(root);
  if (isVirtualRoot(at)) return (await virtualFiles()).listTree(at, path);
  await foldersKnown();
  const reply = await getFromFolder("tree", path, at);
  expectOk("listTree", reply);
  return (await reply.json()) as TreeEntry[];
}

export async function readFile(path: string, root?: string): Promise<FileContent> {
  const at = effectiveRoot(root);
  if (isVirtualRoot(at)) return (await virtualFiles()).readFile(at, path);
  await foldersKnown();
  const reply = await getFromFolder("file", path, at);
  await expectOkWithBody("readFile", reply);
  return (await reply.json()) as FileContent;
}

/** How the project wants the file formatted. */
export async function readFileStyle(path: string, root: string): Promise<FileStyle> {
  await foldersKnown();
  const reply = await getFromFolder("style", path, root);
  expectOk("readFileStyle", reply);
  return (await reply.json()) as FileStyle;
}

const VIRTUAL_READS_AT_ONCE = 16;

/** Many texts in few requests, in the order of the paths. Large files and those that can't be read are left out. */
export async function readFiles(paths: readonly string[], root?: string): Promise<FileContent[]> {
  const at = effectiveRoot(root);
  const isVirtual = isVirtualRoot(at);
  const step = isVirtual ? VIRTUAL_READS_AT_ONCE : MAX_FILES_AT_ONCE;
  const files: FileContent[] = [];
  await foldersKnown();
  for (let index = 0; index < paths.length; index += step) {
    const batch = paths.slice(index, index + step);
    if (isVirtual) {
      const read = await Promise.allSettled(batch.map((path) => readFile(path, at)));
      files.push(...read.flatMap((file) => (file.status === "fulfilled" ? [file.value] : [])));
    } else {
      const reply = await sendToFolder("POST", "files", { paths: batch, root: at });
      expectOk("readFiles", reply);
      files.push(...((await reply.json()) as FileContent[]));
    }
  }
  return files;
}

/** Not of what else was asked on the way, such as GitHub for the branch. */
const isReadingRefused = (error: unknown, status: number): boolean =>
  hasStatus(error, status) && ["readFile", "listTree"].includes((error as ServiceError).operation);

/** Whether `readFile` or `listTree` failed because there is no such file or folder. */
export const isNotFound = (error: unknown): boolean => isReadingRefused(error, 404);

/** Whether a file or folder wasn't read because it lies outside the open folders, as where a link leads. */
export const isRefused = (error: unknown): boolean => isReadingRefused(error, 403);

/** The file is there, and no text. */
export const isNoText = (error: unknown): boolean => isReadingRefused(error, 415);

/** The file's text; null only when there is no such file. Ask this before writing a file anew. */
export async function readFileIfExists(path: string, root?: string): Promise<string | null> {
  try {
    return (await readFile(path, root)).content;
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** A file's bytes, for images and the like. */
export async function readFileBytes(path: string, root: string, signal?: AbortSignal): Promise<Blob> {
  if (isVirtualRoot(root)) throw new Error("Preview isn't available for files in a remote GitHub repo.");
  const reply = await getFromFolder("raw", path, root, signal);
  expectOk("readFileBytes", reply);
  return reply.blob();
}

/**
 * `madeFrom`: the text that this one was made from, where the file has another by now. On disk the new text replaces
 * it; in a repository on GitHub it holds both changes.
 */
export async function writeFile(
  path: string,
  content: string,
  root?: string,
  madeFrom?: string,
): Promise<void> {
  const at = effectiveRoot(root);
  if (isVirtualRoot(at)) await (await virtualFiles()).writeFile(at, path, content, madeFrom);
  else await expectOkWithBody("writeFile", await sendToFolder("PUT", "file", { path, content, root: at }));
  notifyWorkspaceChanged();
}

/** Writes a text that was made from `before`. False: the file holds another one by now, and stays as it is. */
export async function writeFileOver(
  before: string | null,
  path: string,
  content: string,
  root: string,
): Promise<boolean> {
  if (isVirtualRoot(root)) await writeFile(path, content, root);
  else {
    const reply = await sendToFolder("PUT", "file", { path, content, root, replaces: before });
    if (reply.status === 409) return false;
    await expectOkWithBody("writeFile", reply);
    notifyWorkspaceChanged();
  }
  return true;
}

/** Keeps commands that agents may always run with the project. */
export async function allowCommands(root: string, rules: readonly string[]): Promise<void> {
  const reply = await sendToFolder("POST", "allowed-commands", { root, rules });
  await expectOkWithBody("allowCommands", reply);
  notifyWorkspaceChanged();
}

export interface ExecOptions {
  /** Run as in a terminal. */
  tty?: boolean;
  /** The user's own command, or one for a folder that they trust. */
  isUsers?: boolean;
  /** The command only looks, and git is to start nothing but what belongs to this folder; see `ExecRequest`. */
  trusted?: string | undefined;
  /** The command may have git run hooks. */
  runsHooks?: boolean;
  /** The user changes files with it: that is no work of an agent. */
  changesFiles?: boolean;
  /** Git keeps files by it that may come back later: who may read them is noted. */
  keepsFiles?: boolean;
  /** The command runs to its end, also when this window is loaded anew meanwhile. */
  isAction?: boolean;
  /** What the action starts by `"$@"`. */
  program?: GitOrder | undefined;
  /** A file in the folder: the command is given text of it, and prints such text, in the encoding that the file has. */
  textOf?: string | undefined;
  /** Ends the command. */
  signal?: AbortSignal;
  /** Hears what the command writes as it comes. */
  onOutput?(text: string, stream: "stdout" | "stderr"): void;
}

/** To try again at once, as after other losses, would do it twice. */
const GOES_ON =
  "The local service has ended meanwhile. What it had begun goes on by itself: look at the changes in a moment.";

/** Runs one POSIX shell command line. A failing command is a normal answer with its exit code. */
export async function exec(
  cmd: string,
  cwd = "",
  root?: string,
  options: ExecOptions = {},
): Promise<CommandResult> {
  const { tty = false, isUsers, trusted, runsHooks, isAction, signal, onOutput } = options;
  const { changesFiles, keepsFiles, program, textOf } = options;
  const action = isAction && crypto.randomUUID();
  const request: ExecRequest = {
    cmd,
    cwd,
    root: effectiveRoot(root),
    tty,
    ...(isUsers && { isUsers }),
    ...(trusted !== undefined && { trusted: pathOnHost(trusted) }),
    ...(runsHooks && { runsHooks }),
    ...(changesFiles && { changesFiles }),
    ...(keepsFiles && { keepsFiles }),
    ...(action && { action }),
    ...(program && { program }),
    ...(textOf && { textOf }),
    ...(onOutput && { stream: true }),
  };
  await foldersKnown();
  if (action) {
    const stop = () => void sendToFolder("POST", "exec/stop", { root: request.root, action }).catch(() => {});
    signal?.addEventListener("abort", stop, { once: true });
  }
  const reply = await sendToFolder("POST", "exec", request, signal);
  await expectOkWithBody("exec", reply);
  if (onOutput && reply.body) return followOutput(reply.body, onOutput);
  const result = reply.json() as Promise<CommandResult>;
  return action
    ? result.catch((error) => Promise.reject(signal?.aborted ? error : new Error(GOES_ON)))
    : result;
}

const KEPT_OUTPUT = 1_000_000;

async function followOutput(
  body: NonNullable<Response["body"]>,
  onOutput: NonNullable<ExecOptions["onOutput"]>,
): Promise<CommandResult> {
  const result: CommandResult = { code: -1, stdout: "", stderr: "" };
  let rest = "";
  for await (const piece of body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + piece).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) {
      const event = JSON.parse(line) as UserCommandEvent;
      if ("code" in event) result.code = event.code;
      else {
        const all = result[event.stream] + event.text;
        // A server may write for days.
        result[event.stream] = all.length > 2 * KEPT_OUTPUT ? all.slice(-KEPT_OUTPUT) : all;
        onOutput(event.text, event.stream);
      }
    }
  }
  return result;
}
