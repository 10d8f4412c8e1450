import { readdir, rm } from "node:fs/promises";
import path from "node:path";

/** A shell that was killed while writing leaves its temporary file behind. */
export async function removeTornWrites(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const torn = names.filter((name) => /\.(json|log|head|words)(\.[0-9a-f]+)?\.tmp$/.test(name));
  await Promise.all(torn.map((name) => rm(path.join(folder, name), { force: true }).catch(() => undefined)));
}
