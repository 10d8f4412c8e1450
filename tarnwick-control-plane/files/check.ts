import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { readStart } from "../../system/readStart.ts";

/** The file's type, which its content may correct; null: it holds a virus. Fails when the check itself can't be made. */
export async function checkFile(file: string, claimed: string, signal: AbortSignal): Promise<string | null> {
  if (await isTestVirus(file)) return null;
  return (await hasVirus(file, signal)) ? null : typeByContent(file, claimed);
}

/** The harmless text that every scanner must report. As a hash, or scanners would report this file. */
const TEST_VIRUS = "275a021bbfb6489e54d471899f7db9d1663fc695ec2fe2a2c4538aabf651fd0f";
const TEST_VIRUS_LENGTH = 68;

const isTestVirus = async (file: string): Promise<boolean> =>
  createHash("sha256")
    .update(await readStart(file, TEST_VIRUS_LENGTH))
    .digest("hex") === TEST_VIRUS;

const isPicture = (type: string) => type.startsWith("image/");
const isRecording = (type: string) =>
  /^(video|audio)\//.test(type) || /^application\/(ogg|mxf|vnd\.ms-asf)$/.test(type);

/** Is only ever downloaded. */
const UNKNOWN = "application/octet-stream";

/**
 * What browsers show at once has to be what it says. Many a text has the ending of a recording: ".ts" and ".mts" are
 * source code as well as videos.
 */
async function typeByContent(file: string, claimed: string): Promise<string> {
  if (claimed === "application/pdf") {
    return (await readStart(file, 1024)).includes("%PDF-") ? claimed : UNKNOWN;
  }
  const { fileTypeFromFile, supportedMimeTypes } = await import("file-type");
  const isShown = isPicture(claimed) || isRecording(claimed);
  if (claimed !== UNKNOWN && !(isShown && supportedMimeTypes.has(claimed))) return claimed;
  const found = (await fileTypeFromFile(file).catch(() => undefined))?.mime;
  // Sound may begin anywhere.
  if (!found) return claimed.startsWith("audio/") ? claimed : UNKNOWN;
  if (isRecording(claimed) && isRecording(found)) return claimed;
  return isPicture(found) || /^(video|audio)\//.test(found) ? found : UNKNOWN;
}

/** The service answers at once; the program alone first reads all its signatures. */
const SCANNERS: readonly [string, ...string[]][] = [
  ["clamdscan", "--fdpass"],
  ["clamscan", "--max-filesize=2000M", "--max-scansize=2000M"],
];

async function hasVirus(file: string, signal: AbortSignal): Promise<boolean> {
  let problem = "";
  for (const [program, ...options] of SCANNERS) {
    const { code, output } = await run(program, [...options, "--no-summary", "--stdout", file], signal);
    if (code === 0 || code === 1) return code === 1;
    if (code !== "ENOENT") problem = output.trim() || `${program} ended with ${code}`;
  }
  if (problem) throw new Error(`ClamAV can't scan: ${problem}`);
  return false;
}

const run = (program: string, args: string[], signal: AbortSignal) =>
  new Promise<{ code: number | string; output: string }>((resolve) => {
    execFile(program, args, { signal }, (error, output, complaint) =>
      resolve({ code: error ? (error.code ?? "a signal") : 0, output: output + complaint }),
    );
  });
