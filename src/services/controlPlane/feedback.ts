/*
 * Posts a message with optional context to the control plane and gives nothing back.
 */
import { sendCloudRequest } from "./client.ts";

export async function sendFeedback(message: string, context: Record<string, unknown> = {}): Promise<void> {
  await sendCloudRequest("/v1/feedback", {
    method: "POST",
    body: { message, context },
    // An empty body falls back to the status, as in "feedback failed (500)".
    errorText: (status, body) => body || `feedback failed (${status})`,
  });
}
