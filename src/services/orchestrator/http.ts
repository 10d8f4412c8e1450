import { isDesktopApp } from "../desktopBridge.ts";
import { getOrchestratorBaseUrl } from "./baseUrl.ts";

export function unreachableServiceMessage(): string {
  const base = getOrchestratorBaseUrl();
  return isDesktopApp()
    ? `The local workspace service (${base}) isn't ready yet. It starts automatically with the app — wait a moment and retry. If it persists, fully quit and reopen Tarnwick.`
    : `Can't reach the orchestrator at ${base}. Start it (./run-local.sh) and try again.`;
}

/** A browser's own words for a service that isn't there help nobody. */
export async function callService(path: string, init: RequestInit = {}): Promise<Response> {
  try {
    return await fetch(`${getOrchestratorBaseUrl()}${path}`, init);
  } catch (cause) {
    if (init.signal?.aborted) throw cause;
    throw new Error(unreachableServiceMessage(), { cause });
  }
}

export function sendJson(
  method: "POST" | "PUT",
  path: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<Response> {
  return callService(path, {
    method,
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
    signal,
  });
}

/** Throws "<operation> failed: <status>" for a refused request. */
export function expectOk(operation: string, reply: Response): void {
  if (!reply.ok) throw new Error(`${operation} failed: ${reply.status}`);
}

/** The same with the service's own words behind the status. */
export async function expectOkWithBody(operation: string, reply: Response): Promise<void> {
  if (!reply.ok) throw new Error(`${operation} failed: ${reply.status} ${await reply.text()}`);
}
