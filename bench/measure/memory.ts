/** Memory of every process of the application, by what it does. */
import { readdirSync, readFileSync } from "node:fs";
import type { Page } from "puppeteer-core";

const read = (file: string): string => {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
};

const NAMES: [RegExp, string][] = [
  [/--type=renderer/, "page"],
  [/--type=gpu/, "graphics"],
  [/--type=/, "browser's helper"],
  [/--user-data-dir/, "browser"],
  [/tarnwick-control-plane/, "control plane"],
];

/** Megabytes, after the page has let go of what it no longer needs. */
export async function measureMemory(page: Page, shell: number): Promise<Map<string, number>> {
  const devtools = await page.createCDPSession();
  for (let i = 0; i < 3; i++) await devtools.send("HeapProfiler.collectGarbage");
  await devtools.detach();
  const parents = new Map<number, number>();
  for (const pid of readdirSync("/proc").map(Number).filter(Boolean))
    parents.set(pid, Number(/^PPid:\s+(\d+)/m.exec(read(`/proc/${pid}/status`))?.[1]));
  const belongs = (pid: number): boolean => pid === shell || (pid > 1 && belongs(parents.get(pid) ?? 0));
  const sizes = new Map<string, number>();
  for (const pid of [...parents.keys()].filter(belongs)) {
    const command = read(`/proc/${pid}/cmdline`);
    const known = NAMES.find(([pattern]) => pattern.test(command))?.[1];
    const name = pid === shell ? "shell" : (known ?? "local service");
    const kilobytes = Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0);
    sizes.set(name, (sizes.get(name) ?? 0) + kilobytes / 1024);
  }
  return sizes;
}
