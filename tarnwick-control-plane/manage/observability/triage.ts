/*
 * Has a model summarize an incident from its timeline and the error logs of the last hour. The
 * incident is looked up first, then the logs are fetched from the telemetry thread, and both go to
 * the model as data beside a fixed question. The answer is stored with the incident, together with
 * a timeline entry that names who asked.
 */
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { askForText } from "../../models/ask.ts";
import { addEntry, requireIncident } from "./incidents.ts";

export const TRIAGE_SYSTEM =
  "You help whoever is on call. From an incident and the latest error logs of the workspace, say in at most six short sentences what seems to be broken, since when, which service it probably comes from, and what to look at first. Say so when the logs don't show the cause.";

/** Log lines come from outside: the model gets them as quoted data and has no tools. */
export async function triage(services: Services, account: Account, id: string, signal: AbortSignal) {
  const { db, telemetry } = services;
  const incident = requireIncident(db, account, id);
  const logs = await telemetry.ask("searchLogs", account.tenantId, { minutes: 60, level: "error" });
  // Bounds what the model has to read: at most 60 lines with 300 characters of message each, so
  // 18,000 characters of messages.
  const lines = logs
    .slice(0, 60)
    .map(({ ts, level, service, message }) => `${ts} ${level} ${service}: ${message.slice(0, 300)}`);
  const summary = await askForText(services, account, {
    system: TRIAGE_SYSTEM,
    prompt: "What is going on?",
    data: [
      {
        title: "Incident",
        text: [incident.title, ...incident.timeline.map(({ at, text }) => `${at} ${text}`)].join("\n"),
      },
      { title: "Error logs", text: lines.join("\n"), isExcerpt: true },
    ],
    signal,
  });
  // Begins only once the answer is there, so no transaction stays open during the wait, and a
  // failed request changes nothing. Summary and timeline entry are written together.
  db.transaction(() => {
    db.run("UPDATE obs_incidents SET summary = ? WHERE id = ?", summary, id);
    addEntry(db, id, { kind: "status", by: account.id, text: `AI triage asked for by ${account.name}` });
  });
}
