/** Rows for strangers.test.ts. */
import { randomBytes, randomInt } from "node:crypto";
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount, TestControlPlane } from "../../testing/testControlPlane.ts";

const BASE = "/v1/manage/observability";

/**
 * Serves both for creating an alert and, under another name, as the body of the PUT route, so it
 * has to be a complete rule.
 */
const ruleOf = (name: string) => ({
  name,
  source: "log",
  query: { level: "error" },
  comparator: "gt",
  threshold: 0,
  window_minutes: 5,
  severity: "high",
  schedule_id: null,
  notify_user_ids: [],
  enabled: false,
});

/** Makes a record and finds it in its list under the secret. */
const makeIn =
  (list: string, body: (who: TestAccount) => object) =>
  async (who: TestAccount): Promise<Ids> => {
    // The answer to this request isn't used; the id comes from the list that is read next.
    await who.json(`${BASE}/${list}`, body(who));
    // The path segment must also be the key of the array in the answer. The last entry is taken as
    // the record just made, and an empty id results if there is none.
    const found = await who.json<Record<string, { id: string }[]>>(`${BASE}/${list}`);
    return { id: found[list]?.at(-1)?.id ?? "" };
  };

/**
 * Shared by the subjects for live and for revoked keys, which differ only in what happens
 * afterwards.
 */
const makeKey = makeIn("keys", (who) => ({ name: secretOf(who) }));

/**
 * The control plane is passed as a function and asked for its address only while a record is being
 * made, so this table can be built before a server is running.
 */
export const observabilitySubjects = (cloud: () => TestControlPlane): Record<string, Subject> => ({
  traces: {
    // A trace is made the way a real sender does it: get an ingest key first, then post a span
    // with it.
    async make(who) {
      const { key } = await who.json<{ key: string }>(`${BASE}/keys`, { name: "Sender" });
      // 16 bytes give the 32 hex digits of an OTLP trace id. As it is chosen here, it can be
      // returned without searching a list.
      const traceId = randomBytes(16).toString("hex");
      // Milliseconds become nanoseconds by appending six zeros to the text. As a number, the
      // result would exceed what JavaScript represents exactly.
      const start = `${Date.now()}000000`;
      // The secret is the span's name, so it shows up wherever the trace does. The span id, 16 hex
      // digits, can be the same each time because the trace id differs.
      const span = { traceId, spanId: "ab".repeat(8), name: secretOf(who), startTimeUnixNano: start };
      // A plain fetch, as this request is authorized by the ingest key and not by the account.
      await fetch(`${cloud().url}/v1/obs/otlp/v1/traces`, {
        method: "POST",
        headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
        body: JSON.stringify({ resourceSpans: [{ scopeSpans: [{ spans: [span] }] }] }),
      });
      return { id: traceId };
    },
    routes: {
      [`GET ${BASE}/traces`]: { forTeammates: true },
      [`GET ${BASE}/traces/:id`]: { forTeammates: true },
    },
  },
  incidents: {
    // The order matters: the project must exist before the settings can name it, since saving them
    // checks it, and the settings come before the incident, which is filed there.
    make: async (who) => {
      const incident = { title: secretOf(who), severity: "high" };
      // The random number makes it unlikely that two projects get the same key.
      const project = { key: `O${randomInt(1e9)}`, name: "Incidents" };
      const { id: it_project_id } = await who.json<{ id: string }>("/v1/manage/it/projects", project);
      await who.json(`${BASE}/settings`, { it_project_id }, "PUT");
      return { id: (await who.json<{ id: string }>(`${BASE}/incidents`, incident)).id };
    },
    routes: {
      [`GET ${BASE}/incidents`]: { forTeammates: true },
      [`GET ${BASE}/incidents/:id`]: { forTeammates: true },
      [`POST ${BASE}/incidents/:id/notes`]: { forTeammates: true, body: { text: "Hello" } },
      [`POST ${BASE}/incidents/:id/triage`]: { forTeammates: true },
      [`POST ${BASE}/incidents/:id/ack`]: { forTeammates: true },
      [`POST ${BASE}/incidents/:id/issue`]: { forTeammates: true },
      [`POST ${BASE}/incidents/:id/resolve`]: { forTeammates: true, body: {} },
    },
  },
  alerts: {
    make: makeIn("alerts", (who) => ruleOf(secretOf(who))),
    routes: {
      [`GET ${BASE}/alerts`]: { forTeammates: true },
      [`POST ${BASE}/alerts/:id/test`]: { forTeammates: true },
      [`PUT ${BASE}/alerts/:id`]: { body: ruleOf("renamed") },
      [`DELETE ${BASE}/alerts/:id`]: {},
      [`POST ${BASE}/alerts/:id/restore`]: {},
    },
  },
  rotations: {
    make: makeIn("schedules", (who) => ({
      name: secretOf(who),
      member_ids: [who.account.id],
      rotation_hours: 24,
      escalate_after_minutes: 15,
      handoff_at: new Date().toISOString(),
      overrides: [],
    })),
    routes: {
      [`GET ${BASE}/schedules`]: { forTeammates: true },
      [`GET ${BASE}/schedules/:id/shifts`]: { forTeammates: true },
      [`DELETE ${BASE}/schedules/:id`]: {},
      [`POST ${BASE}/schedules/:id/restore`]: {},
    },
  },
  "ingest keys": {
    make: makeKey,
    routes: { [`GET ${BASE}/keys`]: {}, [`DELETE ${BASE}/keys/:id`]: {} },
  },
  "revoked ingest keys": {
    // Deleting the key first gives the restore route something to bring back; the id stays that of
    // the deleted key.
    async make(who) {
      const ids = await makeKey(who);
      await who.json(`${BASE}/keys/${ids.id}`, undefined, "DELETE");
      return ids;
    },
    routes: { [`POST ${BASE}/keys/:id/restore`]: {} },
  },
});
