/**
 * Reads a static update feed and downloads from it.
 *
 * `<feed>/<channel>-<system>-<processor>.json` describes the newest installer of a channel; the installer lies
 * beside it. An installer is used only when its size and SHA-512 are those of the description.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, rename, rm, stat } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { gt, valid } from "semver";
import { z } from "zod";
import { isLoopback } from "./security.ts";

const releaseSchema = z.object({
  version: z.string().refine((version) => valid(version) !== null),
  /** A plain name: it becomes a file of ours and a part of the address. */
  file: z.string().regex(/^\w[\w.+-]*$/),
  size: z.int().positive(),
  /** Lower-case hexadecimal. */
  sha512: z.string().regex(/^[0-9a-f]{128}$/),
});
export type Release = z.infer<typeof releaseSchema>;

export const releaseFileName = (channel: string): string =>
  `${channel}-${process.platform}-${process.arch}.json`;

/** The newest release of a channel when it is newer than the given version, else null. */
export async function findRelease(
  feed: string,
  channel: string,
  currentVersion: string,
  signal: AbortSignal,
): Promise<Release | null> {
  const response = await fetchFrom(feed, releaseFileName(channel), signal);
  const parsed = releaseSchema.safeParse(await response.json().catch(() => null));
  if (!parsed.success) throw new Error("The update server's answer can't be read.");
  return gt(parsed.data.version, currentVersion) ? parsed.data : null;
}

/** Answers the checked installer's path; one that is there already isn't downloaded again. */
export async function downloadRelease(
  feed: string,
  release: Release,
  folder: string,
  options: { signal: AbortSignal; onProgress: (percent: number) => void },
): Promise<string> {
  // Two releases may share a name, also while one download is still being given up for the other.
  const file = path.join(folder, `${release.sha512.slice(0, 12)}-${release.file}`);
  if (await isIntact(file, release)) return file;
  await mkdir(folder, { recursive: true });
  for (const old of await readdir(folder)) await rm(path.join(folder, old), { recursive: true, force: true });

  const partial = `${file}.part`;
  try {
    await receive(
      await fetchFrom(feed, release.file, options.signal),
      partial,
      release.size,
      options.onProgress,
    );
    if (!(await isIntact(partial, release))) throw new Error("The downloaded update is damaged.");
    await rename(partial, file);
    return file;
  } catch (error) {
    await rm(partial, { force: true });
    throw error;
  }
}

async function receive(
  response: Response,
  file: string,
  size: number,
  onProgress: (percent: number) => void,
): Promise<void> {
  const target = await open(file, "w", 0o700);
  try {
    let received = 0;
    for await (const chunk of response.body ?? []) {
      received += chunk.length;
      if (received > size) throw new Error("The update is larger than announced.");
      await target.appendFile(chunk);
      onProgress(Math.round((received / size) * 100));
    }
  } finally {
    await target.close();
  }
}

export async function isIntact(file: string, release: Release): Promise<boolean> {
  try {
    if ((await stat(file)).size !== release.size) return false;
    const hash = createHash("sha512");
    await pipeline(createReadStream(file), hash);
    return hash.digest("hex") === release.sha512;
  } catch {
    return false;
  }
}

async function fetchFrom(feed: string, name: string, signal: AbortSignal): Promise<Response> {
  const url = new URL(name, `${feed}/`);
  // What comes from here will run on this computer, so nobody on the way may change it.
  if (url.protocol !== "https:" && !isLoopback(url))
    throw new Error("The update server has no secure address.");
  const response = await fetch(url, { signal });
  if (!response.ok) throw new Error(`The update server answered ${response.status}.`);
  return response;
}
