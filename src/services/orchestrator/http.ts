import { getOrchestratorBaseUrl } from "./baseUrl.ts";

export function sendJson(
  method: "POST" | "PUT",
  path: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<Response> {
  return fetch(`${getOrchestratorBaseUrl()}${path}`, {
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
