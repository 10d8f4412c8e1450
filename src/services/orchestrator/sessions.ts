import type {
  CardDecision,
  ContinueRequest,
  SessionReply,
  SessionSpec,
  SessionStatusReply,
} from "../../lib/orchestratorApi.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { getOrchestratorBaseUrl, onceStarted } from "./baseUrl.ts";
import { callService, expectOk, expectOkWithBody, sendJson } from "./http.ts";

const SESSIONS = "/v1/orchestrator/sessions";

export async function createSession(spec: SessionSpec): Promise<SessionReply> {
  const reply = await onceStarted(() => sendJson("POST", SESSIONS, spec));
  await expectOkWithBody("createSession", reply);
  return (await reply.json()) as SessionReply;
}

export async function getSession(id: string): Promise<SessionStatusReply> {
  const reply = await callService(`${SESSIONS}/${id}`);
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
  await callService(`${SESSIONS}/${id}/cancel`, { method: "POST" });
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
