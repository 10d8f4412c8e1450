/** Memory of every process of the application, by what it does, after each has let go of what it no longer needs. */
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "puppeteer-core";

/** Where Node.js listens once it is told to. */
const DEBUGGER = "http://127.0.0.1:9229/json";

const NAMES: [RegExp, string][] = [
  [/--type=renderer/, "page"],
  [/--type=gpu/, "graphics"],
  [/--type=/, "browser's helper"],
  [/--user-data-dir/, "browser"],
  [/tarnwick-control-plane/, "control plane"],
];

/** "" for a process that has ended meanwhile. */
function about(pid: number, read: (folder: string) => string): string {
  try {
    return read(`/proc/${pid}`);
  } catch {
    return "";
  }
}
const fileOf = (pid: number, name: string): string =>
  about(pid, (folder) => readFileSync(`${folder}/${name}`, "utf8"));

async function collectGarbage(pid: number): Promise<void> {
  process.kill(pid, "SIGUSR1");
  let address: string | undefined;
  while (!address) {
    await pause(50);
    const targets = await fetch(DEBUGGER).then(
      (reply) => reply.json(),
      () => [],
    );
    address = (targets as { webSocketDebuggerUrl: string }[])[0]?.webSocketDebuggerUrl;
  }
  const socket = new WebSocket(address);
  const order = async (method: string, params = {}) => {
    const answered = new Promise((resolve) => socket.addEventListener("message", resolve, { once: true }));
    socket.send(JSON.stringify({ id: 1, method, params }));
    await answered;
  };
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  await order("HeapProfiler.collectGarbage");
  // The next process wants the same port.
  const expression = 'setTimeout(() => process.getBuiltinModule("node:inspector").close(), 50)';
  await order("Runtime.evaluate", { expression });
  socket.close();
  await pause(500);
}

/** In megabytes. */
export async function measureMemory(page: Page, shell: number): Promise<Map<string, number>> {
  const devtools = await page.createCDPSession();
  await devtools.send("HeapProfiler.collectGarbage");
  await devtools.detach();
  const parents = new Map<number, number>();
  for (const pid of readdirSync("/proc").map(Number).filter(Boolean))
    parents.set(pid, Number(/^PPid:\s+(\d+)/m.exec(fileOf(pid, "status"))?.[1]));
  const belongs = (pid: number): boolean => pid === shell || (pid > 1 && belongs(parents.get(pid) ?? 0));
  const sizes = new Map<string, number>();
  for (const pid of [...parents.keys()].filter(belongs)) {
    if (/node$/.test(about(pid, (folder) => readlinkSync(`${folder}/exe`)))) await collectGarbage(pid);
    const command = fileOf(pid, "cmdline");
    const known = NAMES.find(([pattern]) => pattern.test(command))?.[1];
    const name = pid === shell ? "shell" : (known ?? "local service");
    // Without the programs' own files: their share shrinks and grows with whatever else runs them on this machine.
    const own = fileOf(pid, "smaps_rollup").matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm);
    const kilobytes = [...own].reduce((sum, [, size]) => sum + Number(size), 0);
    sizes.set(name, (sizes.get(name) ?? 0) + kilobytes / 1024);
  }
  return sizes;
}
