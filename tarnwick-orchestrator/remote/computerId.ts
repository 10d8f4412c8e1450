import { randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";

/** By which hosts tell this computer from others of the same user. It stays, or its agents there would be lost. */
export async function computerId(dataDir: string): Promise<string> {
  const file = path.join(dataDir, "computer-id");
  const read = () => readFile(file, "utf8").catch(() => null);
  const known = await read();
  if (known) return known;
  await mkdir(dataDir, { recursive: true });
  const id = randomBytes(6).toString("hex");
  // Another request may be quicker.
  await writeFile(file, id, { flag: "wx" }).catch(() => {});
  return (await read()) ?? id;
}
