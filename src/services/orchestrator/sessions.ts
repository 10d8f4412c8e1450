import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import {
  type CardDecision,
  type ContinueRequest,
  type CopyRequest,
  LEFT_RUNNING_PATH,
  type SessionReply,
  type SessionSpec,
  type SessionStatusReply,
  type StopReach,
} from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createLocalStore } from "../localStore.ts";
import {
  expectConnected,
  getHost,
  getOrchestratorBaseUrl,
  getOwnOrchestratorUrl,
  onceStarted,
  onOrchestratorOverrideChanged,
  serviceFor,
  UnreachableError,
} from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, sendJson } from "./http.ts";

const SESSIONS = "/v1/orchestrator/sessions";
/** Whoever asks wants to leave, also where the service hangs. */
const LEFT_RUNNING_TIMEOUT_MS = 1000;

const MAX_HOST_SESSIONS = 200;
type HostSession = [id: string, service: string, host?: string];
/** Sessions on other computers, with the address of the tunnel there: they outlive the window's stay. */
const hostSessions = createLocalStore<HostSession[]>({
  key: "tarnwick.orchestrator.hostSessions",
  read: (stored) => (Array.isArray(stored) ? (stored as HostSession[]) : []),
});
const hostOf = (id: string) => hostSessions.get().find(([session]) => session === id);

/** Whether the session runs on a host: the connection may be away for long while it goes on. */
export const isOnOtherComputer = (id: string): boolean => hostOf(id) !== undefined;

/** A session stays with the service that began it, wherever the window works meanwhile. */
function serviceOf(id: string): string {
  const [, service, host] = hostOf(id) ?? [];
  return host && host === getHost() ? getOrchestratorBaseUrl() : (service ?? getOwnOrchestratorUrl());
}

function noteHost(id: string, service: string, host: string | undefined): void {
  if (!host || hostOf(id)) return;
  const entry: HostSession = [id, service, host];
  hostSessions.set((entries) => [entry, ...entries].slice(0, MAX_HOST_SESSIONS));
}

/** A session that goes on from another one is where that one is. */
function noteSameHost(id: string, source: string): void {
  const [, service = "", host] = hostOf(source) ?? [];
  noteHost(id, service, host);
}

export async function createSession(spec: SessionSpec): Promise<SessionReply> {
  const { base, root } = serviceFor(spec.root);
  const host = hostOfFolder(spec.root);
  const extra = spec.extra_roots?.filter((folder) => hostOfFolder(folder) === host).map(pathOnHost);
  const body = { ...spec, root, ...(extra && { extra_roots: extra }) };
  // Before it is asked for: should the answer get lost, the session can still be found.
  if (spec.id) noteHost(spec.id, base, host);
  const reply = await onceStarted(() => sendJson("POST", SESSIONS, body, undefined, base));
  await expectOkWithBody("createSession", reply);
  const session = (await reply.json()) as SessionReply;
  noteHost(session.session_id, base, host);
  return session;
}

/**
 * Commands of agents that have done their work, such as servers: those in a folder, or all that would end with the
 * service on this computer.
 */
export async function commandsLeftRunning(folder?: string): Promise<string[]> {
  const signal = AbortSignal.timeout(LEFT_RUNNING_TIMEOUT_MS);
  const { base, root } = folder ? serviceFor(folder) : { base: getOwnOrchestratorUrl(), root: "/" };
  const reply = await callService(
    `${LEFT_RUNNING_PATH}?folder=${encodeURIComponent(root)}`,
    { signal },
    base,
  );
  expectOk("commandsLeftRunning", reply);
  return (await reply.json()) as string[];
}

export async function stopCommandsLeftIn(folder: string): Promise<void> {
  const { base, root } = serviceFor(folder);
  expectOk(
    "stopCommandsLeftIn",
    await sendJson("POST", `${LEFT_RUNNING_PATH}/stop`, { folder: root }, undefined, base),
  );
}

export async function getSession(id: string): Promise<SessionStatusReply> {
  const reply = await callService(`${SESSIONS}/${id}`, {}, serviceOf(id));
  expectOk("getSession", reply);
  return (await reply.json()) as SessionStatusReply;
}

/**
 * The session that got this message: `id`, or one that has the message's own name. Null when it never arrived; throws
 * when session `id` is gone, and with it who could tell.
 */
export async function findMessage(message: string, id: string | null): Promise<string | null> {
  const ask = async (candidate: string) => {
    const reply = await callService(`${SESSIONS}/${candidate}`, {}, serviceOf(candidate));
    if (reply.status !== 404 || candidate === id) expectOk("getSession", reply);
    return reply.ok && ((await reply.json()) as SessionStatusReply).message_id === message;
  };
  if (await ask(message)) return message;
  return id && (await ask(id)) ? id : null;
}

/** Copies that are still being made, by their ids. */
const copying = new Map<string, Promise<unknown>>();

/** Answers the name of another session with the same past; what one is told, the other doesn't know. */
export function copySession(id: string, part: Omit<CopyRequest, "id"> = {}): string {
  const copy = crypto.randomUUID();
  noteSameHost(copy, id);
  const send = () =>
    sendJson("POST", `${SESSIONS}/${id}/copy`, { id: copy, ...part }, undefined, serviceOf(id));
  const source = copying.get(id);
  const request = source ? source.then(send) : send();
  // Without it the copy is unknown to the service, which its next message is told.
  copying.set(
    copy,
    request.catch(() => undefined).finally(() => copying.delete(copy)),
  );
  return copy;
}

/** Answers whether the running session took the message. */
export async function steerSession(id: string, message: string): Promise<boolean> {
  try {
    return (await sendJson("POST", `${SESSIONS}/${id}/steer`, { message }, undefined, serviceOf(id))).ok;
  } catch {
    return false;
  }
}

type UnheardStop = [id: string, reach: StopReach];
/** Agents on other computers that were to stop while nobody could tell them: they would go on, and cost, unseen. */
const unheardStops = createLocalStore<UnheardStop[]>({
  key: "tarnwick.orchestrator.unheardStops",
  // Earlier versions noted whether its background commands may run on.
  read: (stored) =>
    (Array.isArray(stored) ? (stored as [string, StopReach | boolean][]) : []).map(([id, reach]) => [
      id,
      typeof reach === "string" ? reach : reach ? "agent" : "turn",
    ]),
});
const telling = new Map<string, Promise<unknown>>();

/**
 * Answers what the agent has changed in files, once it has ended. An agent on another computer that can't be reached is
 * told as soon as the window is connected with it again.
 */
export async function cancelSession(id: string, reach: StopReach): Promise<SessionEvent[]> {
  const query = `changes=1&reach=${reach}`;
  const others = () => unheardStops.get().filter(([other]) => other !== id);
  try {
    expectConnected(hostOf(id)?.[2] ?? "");
    const reply = await callService(`${SESSIONS}/${id}/cancel?${query}`, { method: "POST" }, serviceOf(id));
    if (others().length < unheardStops.get().length) unheardStops.set(others());
    return reply.status === 200 ? ((await reply.json()) as SessionEvent[]) : [];
  } catch (error) {
    if (error instanceof UnreachableError && isOnOtherComputer(id))
      unheardStops.set([[id, reach] as UnheardStop, ...others()].slice(0, MAX_HOST_SESSIONS));
    throw error;
  }
}

function tellStop([id, reach]: UnheardStop): Promise<unknown> {
  const told = telling.get(id) ?? cancelSession(id, reach).finally(() => telling.delete(id));
  telling.set(id, told);
  return told;
}

onOrchestratorOverrideChanged(() => {
  for (const stop of unheardStops.get())
    if (hostOf(stop[0])?.[2] === getHost()) tellStop(stop).catch(() => undefined);
});

export async function continueSession(
  id: string,
  message: string,
  options: Partial<Omit<ContinueRequest, "message">> = {},
): Promise<SessionReply> {
  expectConnected(hostOf(id)?.[2] ?? "");
  if (options.id) noteSameHost(options.id, id);
  await copying.get(id);
  const stop = unheardStops.get().find(([other]) => other === id);
  // Later, it would end what is asked for now.
  if (stop) await tellStop(stop);
  const reply = await sendJson(
    "POST",
    `${SESSIONS}/${id}/continue`,
    { message, ...options },
    undefined,
    serviceOf(id),
  );
  await expectOkWithBody("continueSession", reply);
  return (await reply.json()) as SessionReply;
}

export async function resolveCard(id: string, cardId: string, decision: CardDecision): Promise<void> {
  await expectOkWithBody(
    "resolveCard",
    await sendJson("POST", `${SESSIONS}/${id}/resolve/${cardId}`, decision, undefined, serviceOf(id)),
  );
}

/** The caller owns the socket: it closes it, and connects again after a drop. */
export function openSessionStream(
  id: string,
  onEvent: (event: SessionEvent) => void,
  onClose?: () => void,
): WebSocket {
  const socket = new WebSocket(`${serviceOf(id).replace(/^http/, "ws")}${SESSIONS}/${id}/stream`);
  socket.addEventListener("message", (message) => {
    try {
      onEvent(JSON.parse(String(message.data)) as SessionEvent);
    } catch {
      // One bad message, or one failing view, must not end the stream.
    }
  });
  if (onClose) socket.addEventListener("close", () => onClose());
  return socket;
}
