import { setTimeout as pause } from "node:timers/promises";
import { messageOf } from "../src/lib/messageOf.ts";
import { takeSecrets } from "../system/handedSecrets.ts";
import { isAlive } from "../system/processes.ts";
import { goThroughProxy } from "../system/wayOut.ts";
import { type Service, startService } from "./service.ts";
import { readSettings } from "./settings.ts";
import { takeLoginEnvironment } from "./workspace/loginEnvironment.ts";
import { killAllGroups } from "./workspace/processGroups.ts";

/** The shell waits no longer for the end. */
const LONGEST_STOP_MS = 1500;

async function stopProcess(service: Service): Promise<never> {
  await Promise.race([service.stop(), pause(LONGEST_STOP_MS)]);
  killAllGroups();
  process.exit(0);
}

/** Whoever started the service may be killed without a word. */
function watchParent(pid: number, onGone: () => void): void {
  setInterval(() => {
    if (!isAlive(pid)) onGone();
  }, 1000).unref();
}

// Other agents go on when something unforeseen happens to one: nobody starts this process again.
process.on("uncaughtException", (error) => console.error("[orchestrator] unexpected:", error));
// The log's reader may be gone before the service.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

try {
  await takeSecrets();
  goThroughProxy();
  const settings = readSettings(process.env);
  const loginKnown = takeLoginEnvironment();
  // On the user's own computer most is known without it; over SSH nothing is.
  if (!settings.parentPid) await loginKnown;
  const service = await startService(settings);
  let isStopping = false;
  const stop = () => {
    if (isStopping) return;
    isStopping = true;
    void stopProcess(service);
  };
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);
  if (settings.parentPid) watchParent(settings.parentPid, stop);
  const { restMs } = settings;
  if (restMs) setInterval(() => service.unusedMs() >= restMs && stop(), restMs / 100).unref();
  console.log(`[orchestrator] listening on port ${service.port}, process ${process.pid}`);
} catch (error) {
  console.error(`[orchestrator] can't start: ${messageOf(error)}`);
  process.exit(1);
}
