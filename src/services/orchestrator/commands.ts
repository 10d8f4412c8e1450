/*
 * Starts, lists, stops and forgets commands over HTTP, and follows one command's events over a
 * WebSocket. Callers name folders by address, while the service is sent the path that serviceFor
 * makes of it. Commands are therefore handed out with the address as their root, and stopping,
 * forgetting or streaming one finds the right service by that root.
 */
import { addressBeside } from "../../lib/folderAddress.ts";
import type { UserCommand, UserCommandEvent, UserCommandRequest } from "../../lib/orchestratorApi.ts";
import { getHostRoot, onceStarted, serviceFor } from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, sendJson } from "./http.ts";
import { foldersKnown } from "./workspace.ts";

const COMMANDS = "/v1/workspace/commands";

export async function startCommand(request: UserCommandRequest): Promise<UserCommand> {
  await foldersKnown();
  const { base, root } = serviceFor(request.root);
  const reply = await sendJson("POST", COMMANDS, { ...request, root }, undefined, base);
  await expectOkWithBody("startCommand", reply);
  // The service was given its own path of the folder, so the caller's address is put back for
  // later calls.
  return { ...((await reply.json()) as UserCommand), root: request.root };
}

/** The commands that run on the computer where the window works, and the latest that have ended. */
export async function listCommands(): Promise<UserCommand[]> {
  // Read once, so that a retry and the roots below refer to the same computer even if the window
  // moves to another one meanwhile.
  const at = getHostRoot();
  const reply = await onceStarted(async () => callService(COMMANDS, {}, serviceFor(at).base));
  expectOk("listCommands", reply);
  const commands = (await reply.json()) as UserCommand[];
  return commands.map((command) => ({ ...command, root: addressBeside(at, command.root) }));
}

type Started = Pick<UserCommand, "id" | "root">;
const post = ({ id, root }: Started, action: "stop" | "forget") =>
  callService(`${COMMANDS}/${id}/${action}`, { method: "POST" }, serviceFor(root).base);

export async function stopCommand(command: Started): Promise<void> {
  expectOk("stopCommand", await post(command, "stop"));
}

/** Lets the service forget a command that has ended. */
export async function forgetCommand(command: Started): Promise<void> {
  expectOk("forgetCommand", await post(command, "forget"));
}

export function openCommandStream(
  { id, root }: Started,
  onEvent: (event: UserCommandEvent) => void,
  onClose: () => void,
): void {
  const base = serviceFor(root).base.replace(/^http/, "ws");
  const socket = new WebSocket(`${base}${COMMANDS}/${id}/stream`);
  socket.addEventListener("message", ({ data }) => onEvent(JSON.parse(String(data)) as UserCommandEvent));
  // The browser also fires close when the connection never came about, so onClose covers that too.
  // Nothing here connects again.
  socket.addEventListener("close", onClose);
}
