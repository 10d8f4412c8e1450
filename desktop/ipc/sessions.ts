/** One file for each agent session. The text belongs to the UI; the shell never looks into it. */
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";

const READ_AT_ONCE = 32;

export function registerSessionIpc(platform: Platform): void {
  const folder = path.join(platform.app.folder("userData"), "sessions");
  // The newest text must win, so the writes of one session keep their order.
  const inOrder = createSerial();
  const writes = new Set<Promise<boolean>>();
  const cleaned = removeTornWrites(folder);

  handle(platform.ipc, "sessions:list", async () => {
    // A page that is loaded anew asks while its last words are still being written.
    await Promise.all(writes);
    const names = await readdir(folder).catch(() => []);
    const files = names.filter((name) => name.endsWith(".json"));
    const texts: (string | null)[] = [];
    for (let at = 0; at < files.length; at += READ_AT_ONCE) {
      const batch = files.slice(at, at + READ_AT_ONCE);
      texts.push(
        ...(await Promise.all(
          batch.map((name) => readFile(path.join(folder, name), "utf8").catch(() => null)),
        )),
      );
    }
    return texts.filter((text) => text !== null);
  });

  handle(platform.ipc, "sessions:write", async (_event, id, json) => {
    const name = fileFor(id);
    if (!name || typeof json !== "string") return false;
    const write = succeeds(
      cleaned.then(() => inOrder(name, () => writeFileAtomic(path.join(folder, name), json))),
    );
    writes.add(write);
    void write.then(() => writes.delete(write));
    return write;
  });

  handle(platform.ipc, "sessions:remove", async (_event, id) => {
    const name = fileFor(id);
    return name !== null && succeeds(inOrder(name, () => rm(path.join(folder, name))));
  });
}

/** The file name of a session; null for an id that has none. */
export function fileFor(id: unknown): string | null {
  const safe = String(id).replace(/[^A-Za-z0-9._-]/g, "");
  return safe === "" || safe.startsWith(".") ? null : `${safe}.json`;
}

/** A shell that was killed while writing leaves its temporary file behind. */
async function removeTornWrites(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const torn = names.filter((name) => /\.json(\.[0-9a-f]+)?\.tmp$/.test(name));
  await Promise.all(torn.map((name) => rm(path.join(folder, name), { force: true }).catch(() => undefined)));
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}
