/** Sent mails whose copy has yet to reach the server's Sent folder: there may be no other copy of them. */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rename, rm } from "node:fs/promises";
import path from "node:path";
import type { ImapFlow } from "imapflow";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSerial } from "../../system/serial.ts";
import { ensureBox, withBox } from "./folders.ts";

export interface Unfiled {
  keep(account: string, message: Buffer): Promise<void>;
  /** Puts what waits where it belongs; what fails waits on. */
  file(account: string, client: ImapFlow): Promise<void>;
  /** What waits for one account then waits for the other. */
  move(from: string, to: string): Promise<void>;
}

export function createUnfiled(folder: string): Unfiled {
  const inTurn = createSerial();
  // Ids are this application's own, and still never lead out of the folder.
  const placeOf = (account: string) => path.join(folder, encodeURIComponent(account).replaceAll(".", "%2E"));

  return {
    async keep(account, message) {
      await mkdir(placeOf(account), { recursive: true, mode: 0o700 });
      const name = `${Date.now()}-${randomUUID()}.eml`;
      await writeFileAtomic(path.join(placeOf(account), name), message, { mode: 0o600 });
    },
    file: (account, client) =>
      inTurn(account, async () => {
        const names = await readdir(placeOf(account)).catch(() => []);
        const failures: unknown[] = [];
        for (const name of names.filter((entry) => entry.endsWith(".eml")).sort()) {
          const file = path.join(placeOf(account), name);
          // A mail that the server doesn't take holds up none behind it.
          await readFile(file)
            .then((message) => fileOne(client, message))
            .then(() => rm(file, { force: true }))
            .catch((error: unknown) => failures.push(error));
        }
        if (failures.length > 0) throw failures[0];
      }),
    move: (from, to) =>
      inTurn(from, async () => {
        const names = await readdir(placeOf(from)).catch(() => []);
        if (names.length > 0) await mkdir(placeOf(to), { recursive: true, mode: 0o700 });
        for (const name of names) await rename(path.join(placeOf(from), name), path.join(placeOf(to), name));
        await rm(placeOf(from), { recursive: true, force: true });
      }),
  };
}

/** Of an earlier try only the answer may have got lost. */
export async function fileOne(client: ImapFlow, message: Buffer): Promise<void> {
  const sent = await ensureBox(client, "sent");
  const headers = message.subarray(0, message.indexOf("\r\n\r\n")).toString("latin1");
  const [, id] = /^message-id:\s*(\S+)/im.exec(headers) ?? [];
  const isThere = await withBox(client, "sent", async () => {
    const found = id && (await client.search({ header: { "message-id": id } }, { uid: true }));
    return Boolean(found && found.length > 0);
  });
  if (!isThere) await client.append(sent, message, ["\\Seen"]);
}
