/*
 * Sends requests to the service and sorts failures into two kinds. When fetch gets no answer,
 * callService throws an UnreachableError with a message for the user. An answer with a refusing
 * status comes back as a normal reply, and becomes a ServiceError only when the caller passes it
 * to expectOk or expectOkWithBody.
 */
import { isDesktopApp } from "../desktopBridge.ts";
import { getHostRoot, getOrchestratorBaseUrl, getOwnOrchestratorUrl, UnreachableError } from "./baseUrl.ts";

export function unreachableServiceMessage(base = getOrchestratorBaseUrl()): string {
  // The window may work on another computer and still ask its own service; a failure there gets
  // the local wording.
  if (getHostRoot() && base !== getOwnOrchestratorUrl())
    return "The connection to the other computer is lost. Tarnwick keeps trying to bring it back.";
  return isDesktopApp()
    ? `The local workspace service (${base}) isn't ready yet. It starts automatically with the app — wait a moment and retry. If it persists, fully quit and reopen Tarnwick.`
    : `Can't reach the orchestrator at ${base}. Start it (./run-local.sh) and try again.`;
}

/** A browser's own words for a service that isn't there help nobody. */
export async function callService(
  path: string,
  init: RequestInit = {},
  base = getOrchestratorBaseUrl(),
): Promise<Response> {
  try {
    return await fetch(`${base}${path}`, init);
  } catch (cause) {
    // A request that its caller has cancelled keeps its own error, so it isn't taken for a missing
    // service.
    if (init.signal?.aborted) throw cause;
    throw new UnreachableError(unreachableServiceMessage(base), { cause });
  }
}

export function sendJson(
  method: "POST" | "PUT",
  path: string,
  body: unknown,
  signal?: AbortSignal,
  base?: string,
): Promise<Response> {
  const headers = { "content-type": "application/json" };
  // An undefined base lets callService's default apply, the service that the window uses now.
  return callService(path, { method, headers, body: JSON.stringify(body), signal }, base);
}

/** The service has answered, and refuses what `operation` asked for. */
export class ServiceError extends Error {
  readonly operation: string;
  readonly status: number;

  /**
   * The status is also kept as a number, so that hasStatus needn't read it out of the message.
   */
  constructor(operation: string, status: number, message = `${operation} failed: ${status}`) {
    super(message);
    this.operation = operation;
    this.status = status;
  }
}

/**
 * False for any other error, an UnreachableError included.
 */
export const hasStatus = (error: unknown, ...statuses: number[]): boolean =>
  error instanceof ServiceError && statuses.includes(error.status);

/** Throws "<operation> failed: <status>" for a refused request. */
export function expectOk(operation: string, reply: Response): void {
  if (!reply.ok) throw new ServiceError(operation, reply.status);
}

/** Fails for a refusal, with the service's own words behind the status. */
export async function expectOkWithBody(operation: string, reply: Response): Promise<void> {
  const { ok, status } = reply;
  // The body is read only for a refusal, because it can be read just once and callers still need
  // it after a success.
  if (!ok) throw new ServiceError(operation, status, `${operation} failed: ${status} ${await reply.text()}`);
}
