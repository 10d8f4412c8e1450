import type {
  CardDecision,
  ContinueRequest,
  SessionReply,
  SessionSpec,
  SessionStatusReply,
} from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { isDesktopApp } from "../desktopBridge.ts";
import { getOrchestratorBaseUrl, onceStarted } from "./baseUrl.ts";
import { expectOk, expectOkWithBody, sendJson } from "./http.ts";

const SESSIONS = "/v1/orchestrator/sessions";

export function unreachableServiceMessage(): string {
  const base = getOrchestratorBaseUrl();
  return isDesktopApp()
    ? `The local workspace service (${base}) isn't ready yet. It starts automatically with the app — wait a moment and retry. If it persists, fully quit and reopen Tarnwick.`
    : `Can't reach the orchestrator at ${base}. Start it (./run-local.sh) and try again.`;
}

export async function createSession(spec: SessionSpec): Promise<SessionReply> {
  const reply = await onceStarted(() => sendJson("POST", SESSIONS, spec)).catch((cause: unknown) => {
    throw new Error(unreachableServiceMessage(), { cause });
  });
  await expectOkWithBody("createSession", reply);
  return (await reply.json()) as SessionReply;
}

export async function getSession(id: string): Promise<SessionStatusReply> {
  const reply = await fetch(`${getOrchestratorBaseUrl()}${SESSIONS}/${id}`);
  expectOk("getSession", reply);
  return (await reply.json()) as SessionStatusReply;
}

/** Answers whether the running session took the message. */
export async function steerSession(id: string, message: string): Promise<boolean> {
  try {
    return (await sendJson("POST", `${SESSIONS}/${id}/steer`, { message })).ok;
  } catch {
    return false;
  }
}

export async function cancelSession(id: string): Promise<void> {
  await fetch(`${getOrchestratorBaseUrl()}${SESSIONS}/${id}/cancel`, { method: "POST" });
}

export async function continueSession(
  id: string,
  message: string,
  options: Partial<Omit<ContinueRequest, "message">> = {},
): Promise<SessionReply> {
  const reply = await sendJson("POST", `${SESSIONS}/${id}/continue`, { message, ...options });
  await expectOkWithBody("continueSession", reply);
  return (await reply.json()) as SessionReply;
}

export async function resolveCard(id: string, cardId: string, decision: CardDecision): Promise<void> {
  await expectOkWithBody(
    "resolveCard",
    await sendJson("POST", `${SESSIONS}/${id}/resolve/${cardId}`, decision),
  );
}

/** The caller owns the socket: it closes it, and connects again after a drop. */
export function openSessionStream(
  id: string,
  onEvent: (event: SessionEvent) => void,
  onClose?: () => void,
): WebSocket {
  const socket = new WebSocket(`${getOrchestratorBaseUrl().replace(/^http/, "ws")}${SESSIONS}/${id}/stream`);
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
