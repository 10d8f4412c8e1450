import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import type {
  CardDecision,
  ContinueRequest,
  SessionReply,
  SessionSpec,
  SessionStatusReply,
} from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { createLocalStore } from "../localStore.ts";
import {
  expectConnected,
  getHost,
  getOrchestratorBaseUrl,
  getOwnOrchestratorUrl,
  onceStarted,
  serviceFor,
} from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, sendJson } from "./http.ts";

const SESSIONS = "/v1/orchestrator/sessions";

const MAX_HOST_SESSIONS = 200;
type HostSession = [id: string, service: string, host?: string];
/** Sessions on other computers, with the address of the tunnel there: they outlive the window's stay. */
const hostSessions = createLocalStore<HostSession[]>({
  key: "tarnwick.orchestrator.hostSessions",
  read: (stored) => (Array.isArray(stored) ? (stored as HostSession[]) : []),
});
const hostOf = (id: string) => hostSessions.get().find(([session]) => session === id);

/** Its connection may be away for long while the session goes on. */
export const isOnOtherComputer = (id: string): boolean => hostOf(id) !== undefined;

/** A session stays with the service that began it, wherever the window works meanwhile. */
function serviceOf(id: string): string {
  const [, service, host] = hostOf(id) ?? [];
  return host && host === getHost() ? getOrchestratorBaseUrl() : (service ?? getOwnOrchestratorUrl());
}

export async function createSession(spec: SessionSpec): Promise<SessionReply> {
  const { base, root } = serviceFor(spec.root);
  const host = hostOfFolder(spec.root);
  const extra = spec.extra_roots?.filter((folder) => hostOfFolder(folder) === host).map(pathOnHost);
  const body = { ...spec, root, ...(extra && { extra_roots: extra }) };
  const reply = await onceStarted(() => sendJson("POST", SESSIONS, body, undefined, base));
  await expectOkWithBody("createSession", reply);
  const session = (await reply.json()) as SessionReply;
  if (host) {
    const entry: HostSession = [session.session_id, base, host];
    hostSessions.set((entries) => [entry, ...entries].slice(0, MAX_HOST_SESSIONS));
  }
  return session;
}

export async function getSession(id: string): Promise<SessionStatusReply> {
  const reply = await callService(`${SESSIONS}/${id}`, {}, serviceOf(id));
  expectOk("getSession", reply);
  return (await reply.json()) as SessionStatusReply;
}

/** Answers whether the running session took the message. */
export async function steerSession(id: string, message: string): Promise<boolean> {
  try {
    return (await sendJson("POST", `${SESSIONS}/${id}/steer`, { message }, undefined, serviceOf(id))).ok;
  } catch {
    return false;
  }
}

export async function cancelSession(id: string): Promise<void> {
  await callService(`${SESSIONS}/${id}/cancel`, { method: "POST" }, serviceOf(id));
}

export async function continueSession(
  id: string,
  message: string,
  options: Partial<Omit<ContinueRequest, "message">> = {},
): Promise<SessionReply> {
  expectConnected(hostOf(id)?.[2] ?? "");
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
