/**
 * One prompt for an agent that nobody sits beside, as a program: it reads what to do, tells each event on a line, and
 * ends with the prompt. What would need the user's word is left out.
 */
import path from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { createSafeStorage } from "../../system/safeStorage.ts";
import { ChangeRecorder } from "../changes/changeRecorder.ts";
import { KeptFiles } from "../changes/keptFiles.ts";
import { McpRuntime } from "../mcp/runtime.ts";
import { MemoryStore } from "../memory/memoryStore.ts";
import { ModelClient } from "../model/modelClient.ts";
import { AllowedCommands } from "../permissions/allowedCommands.ts";
import { Hider } from "../secretForms.ts";
import type { Session } from "../sessions/session.ts";
import { SessionStore } from "../sessions/sessionStore.ts";
import { readSettings } from "../settings.ts";
import { keepLooksIn } from "../workspace/gitLooks.ts";
import { killAllGroups } from "../workspace/processGroups.ts";
import { WorkspaceRoots } from "../workspace/roots.ts";
import type { FromAgent, Said, Task } from "./protocol.ts";

// Standard output belongs to the events.
console.log = console.info = console.error;

const { dataDir, firstRoot, modelsUrl, modelsToken, secretsFile } = readSettings(process.env);
keepLooksIn(path.join(dataDir, "looks"));
const tell = (line: FromAgent) => void process.stdout.write(`${JSON.stringify(line)}\n`);

const lines = createInterface({ input: process.stdin })[Symbol.asyncIterator]();
const task = JSON.parse((await lines.next()).value ?? "") as Task;
const hider = new Hider(task.hidden);

const storage = createSafeStorage("Tarnwick agent service");
const mcp = new McpRuntime({
  dataDir,
  secretsFile,
  userStorage: storage,
  ownStorage: storage,
  redirectUrl: () => "",
});
const services = {
  model: new ModelClient(modelsUrl, modelsToken),
  memory: new MemoryStore(path.join(dataDir, "memory")),
  changes: new ChangeRecorder(
    new KeptFiles(path.join(dataDir, "kept-files")),
    path.join(dataDir, "indexes"),
    hider,
  ),
  allowedCommands: new AllowedCommands(path.join(dataDir, "allowed-commands.json")),
  mcp,
  hider,
  firstRetryMs: 1000,
};
const roots = await WorkspaceRoots.load(firstRoot, path.join(dataDir, "roots.json"));
const sessions = new SessionStore(path.join(dataDir, "sessions"), services, roots);

let session: Session | undefined;
/** How often it may go on after many steps, without anybody to ask. What it may cost is decided where it is paid. */
let extensions = 4;

function declineCards(event: SessionEvent): void {
  if (event.type === "confirm_request") session?.resolveCard(event.id, "confirm", "skip");
  if (event.type === "iterate_request")
    session?.resolveCard(event.id, "iterate", extensions-- > 0 ? "continue" : "pause");
  if (event.type === "git_access") session?.resolveCard(event.id, "git_access", "");
  if (event.type === "mcp_elicit") session?.resolveCard(event.id, "elicit", { action: "cancel" });
}

function follow(begun: Session): void {
  session = begun;
  tell({ session: begun.id });
  begun.log.subscribe((line) => {
    const event = JSON.parse(line) as SessionEvent;
    tell({ event });
    // After the card has been put where its answer is looked for.
    setImmediate(declineCards, event);
  });
  begun.onEnd(() => void end());
}

/** An agent that is still getting ready hears it a moment later. */
async function steer(message: string): Promise<boolean> {
  while (session?.status === "running") {
    if (session.steer(message)) return true;
    await pause(100);
  }
  return false;
}

async function end(): Promise<void> {
  await sessions.stop();
  await mcp.stopAll();
  killAllGroups();
  process.stdout.write("", () => process.exit(0));
}

follow(
  "start" in task ? await sessions.create(task.start) : await sessions.continue(task.session, task.continue),
);
for await (const line of lines) {
  const { say, id } = JSON.parse(line) as Said;
  tell({ said: id, isHeard: await steer(say) });
}
