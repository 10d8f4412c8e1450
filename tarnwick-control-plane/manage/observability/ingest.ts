import type { App, Services } from "../../group.ts";
import { failure } from "../../shared/errors.ts";
import { ThreadError } from "../../shared/thread.ts";
import { requireKey } from "./keys.ts";
import { SIGNALS } from "./telemetry/signals.ts";

/** Deliveries kept in memory while the store is busy; senders keep the others and try again. */
const MAX_WAITING = 200;
const LATER = { "retry-after": "5" };

/** Where OpenTelemetry senders deliver, with an ingest key in place of an account's token. */
export function mountIngest(app: App, { db, telemetry }: Services): void {
  for (const signal of SIGNALS) {
    app.post(`/v1/obs/otlp/v1/${signal}`, async (c) => {
      const workspaceOf = () => requireKey(db, c.req.header("authorization"));
      workspaceOf();
      const type = c.req.header("content-type")?.split(";")[0]?.trim().toLowerCase();
      const isJson = type === "application/json";
      if (!isJson && type !== "application/x-protobuf") {
        throw failure(415, "Send application/x-protobuf or application/json.");
      }
      const encoding = c.req.header("content-encoding")?.toLowerCase() ?? "identity";
      if (encoding !== "gzip" && encoding !== "identity") {
        throw failure(415, "Send the data as it is or packed with gzip.");
      }
      if (telemetry.waiting() > MAX_WAITING) throw failure(429, "Too much arrives at once.", LATER);
      const body = new Uint8Array(await c.req.arrayBuffer());
      // The key may have been revoked while that arrived.
      const tenantId = workspaceOf();
      try {
        await telemetry.ask("take", tenantId, { signal, body, isGzip: encoding === "gzip", isJson });
      } catch (error) {
        if (!(error instanceof ThreadError)) throw error;
        if (error.isBusy) throw failure(503, "The telemetry can't be stored at the moment.", LATER);
        throw failure(400, `This can't be read: ${error.message}`);
      }
      return isJson ? c.json({}) : c.body(null, 200, { "content-type": "application/x-protobuf" });
    });
  }
}
