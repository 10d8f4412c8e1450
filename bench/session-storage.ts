/** Start-up with 300 stored sessions, and what saving costs while one of them streams. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { applySessionEvents } from "../src/agents/session/fold.ts";
import { listSessions, loadSessionsFromBridge, persistSessions } from "../src/agents/storage/sessionFiles.ts";
import { installTestShell } from "../src/agents/testing/testShell.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";
import { writeFiles } from "../src/services/testing/localService.ts";

const SESSIONS = 300;
const EVENTS = 3000;
const SAVES = 20;
const START_GOAL_MS = 3000;

const event = (index: number): SessionEvent => ({
  id: `e${index}`,
  session_id: "s",
  agent_id: index % 500 === 0 ? null : "main",
  at: new Date(1_700_000_000_000 + index).toISOString(),
  ...(index % 500 === 0
    ? { type: "session_started", goal: "Bench" }
    : { type: "token", text: "Some words of an answer. " }),
});
const session = (index: number): AgentSession => ({
  id: `agent-${index}`,
  title: "Bench",
  goal: "Bench",
  sessionId: "s",
  status: "completed",
  events: Array.from({ length: EVENTS }, (_, i) => event(i)),
  lanes: {},
  createdAt: index,
});

const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-bench-"));
const shell = installTestShell(folder);
try {
  const texts = Array.from({ length: SESSIONS }, (_, i) => JSON.stringify(session(i)));
  const megabytes = texts.reduce((sum, text) => sum + text.length, 0) / 1e6;
  writeFiles(folder, Object.fromEntries(texts.map((text, i) => [`sessions/agent-${i}.json`, text])));

  const start = performance.now();
  await loadSessionsFromBridge();
  const loading = performance.now() - start;
  console.log(
    `Start with ${SESSIONS} sessions, ${megabytes.toFixed(0)} MB: ${loading.toFixed(0)} ms (goal: at most ${START_GOAL_MS})`,
  );

  const isWrite = (call: string) => call.startsWith("sessions:write");
  shell.calls.length = 0;
  let busy = 0;
  for (let save = 1; save <= SAVES; save++) {
    const [first, ...others] = listSessions() as [AgentSession, ...AgentSession[]];
    const streaming = applySessionEvents(first, [event(EVENTS + save)]);
    const before = performance.now();
    persistSessions([streaming, ...others]);
    busy += performance.now() - before;
    while (shell.calls.filter(isWrite).length < save) await new Promise((resolve) => setTimeout(resolve, 1));
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  const written = shell.calls.filter(isWrite).length;
  console.log(
    `${SAVES} saves while one of them streams: ${written} files written (goal: ${SAVES}), ${(busy / SAVES).toFixed(2)} ms each in the window`,
  );
  if (loading > START_GOAL_MS || written !== SAVES) process.exitCode = 1;
} finally {
  shell.remove();
  rmSync(folder, { recursive: true, force: true });
}
