import type { UserCommand, UserCommandEvent, UserCommandRequest } from "../../lib/orchestratorApi.ts";
import { getOrchestratorBaseUrl, onceStarted } from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, sendJson } from "./http.ts";
import { foldersKnown } from "./workspace.ts";

const COMMANDS = "/v1/workspace/commands";

export async function startCommand(request: UserCommandRequest): Promise<UserCommand> {
  await foldersKnown();
  const reply = await sendJson("POST", COMMANDS, request);
  await expectOkWithBody("startCommand", reply);
  return (await reply.json()) as UserCommand;
}

/** Those that run, and the latest that have ended. */
export async function listCommands(): Promise<UserCommand[]> {
  const reply = await onceStarted(() => callService(COMMANDS));
  expectOk("listCommands", reply);
  return (await reply.json()) as UserCommand[];
}

export async function stopCommand(id: string): Promise<void> {
  expectOk("stopCommand", await callService(`${COMMANDS}/${id}/stop`, { method: "POST" }));
}

/** Lets the service forget a command that has ended. */
export async function forgetCommand(id: string): Promise<void> {
  expectOk("forgetCommand", await callService(`${COMMANDS}/${id}/forget`, { method: "POST" }));
}

export function openCommandStream(
  id: string,
  onEvent: (event: UserCommandEvent) => void,
  onClose: () => void,
): void {
  const base = getOrchestratorBaseUrl().replace(/^http/, "ws");
  const socket = new WebSocket(`${base}${COMMANDS}/${id}/stream`);
  socket.addEventListener("message", ({ data }) => onEvent(JSON.parse(String(data)) as UserCommandEvent));
  socket.addEventListener("close", onClose);
}
