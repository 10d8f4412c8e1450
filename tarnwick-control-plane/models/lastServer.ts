/** What has answered until now, also after a restart: a server that isn't there yet is waited for, not replaced. */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import type { Settings } from "../settings.ts";

const lastServer = z.object({
  /** The address that the settings named then; "" when it was found by itself. */
  chosen: z.string(),
  url: z.string(),
  models: z.array(z.object({ id: z.string(), context: z.number() })),
});
export type LastServer = Pick<z.output<typeof lastServer>, "url" | "models">;

const fileIn = (folder: string) => path.join(folder, "last-model-server.json");

export async function readLastServer({ dataFolder, models }: Settings): Promise<LastServer | null> {
  if (!dataFolder) return null;
  try {
    const last = lastServer.parse(JSON.parse(await readFile(fileIn(dataFolder), "utf8")));
    return last.chosen === models.url ? last : null;
  } catch {
    return null;
  }
}

export async function keepLastServer(
  { dataFolder, models: { url: chosen } }: Settings,
  { url, models }: LastServer,
): Promise<void> {
  if (dataFolder) await writeFileAtomic(fileIn(dataFolder), JSON.stringify({ chosen, url, models }));
}
