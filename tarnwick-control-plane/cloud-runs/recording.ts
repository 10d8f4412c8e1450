/** Pictures and a video of the project at work, after the agent's change. */
import { randomUUID } from "node:crypto";
import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import { findBrowser } from "../../system/findBrowser.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { readHandedOut } from "../workplace/source.ts";
import { homeOf, type RunEnvironment, type Site } from "../workplace/workspace.ts";
import { ARTIFACTS, type Artifacts } from "./records.ts";

const CAMERA = path.resolve(import.meta.dirname, "../../tarnwick-orchestrator/unattended/camera.ts");
/**
 * In bytes, for each file: 200 MiB are 209,715,200.
 */
const LARGEST = 200 * 1024 * 1024;
/**
 * Also the filter for what is taken: a file with another ending is passed over.
 */
const TYPES: Record<string, string> = { ".png": "image/png", ".webm": "video/webm" };

/** Null when the environment doesn't tell how to start the project and where its page is. */
export async function takePictures(
  { files }: Pick<Services, "files">,
  account: Account,
  environment: RunEnvironment,
  { sandbox, folder, signal }: Site,
): Promise<Artifacts | null> {
  const { start_command: command, preview_url: address } = environment.spec;
  if (!command?.trim() || !address?.trim()) return null;
  // No folder of their own: the project could put a link in its place, which leads to pictures of this computer.
  const outside = path.join(folder, "tmp");
  // Tells this call's files from whatever else lies in the shared folder. Its 46 characters are
  // cut off again for the stored name.
  const prefix = `pictures-${randomUUID()}-`;
  const done = new AbortController();
  // The project ends with the run or as soon as the pictures are taken. The camera gets `signal`
  // alone, as `done` is only for the project.
  const ends = AbortSignal.any([signal, done.signal]);
  let complaint = "";
  const project = sandbox
    .run("bash", ["-c", command], { cwd: homeOf(sandbox, environment), signal: ends })
    .then(({ code, output }) => {
      complaint = `\`${command}\` ended with ${code}: ${output.slice(-1000)}`;
    });
  // Nobody awaits the project, and ending it may reject this promise. Without a handler Node would
  // treat that as an unhandled rejection.
  project.catch(() => {});
  try {
    const url = /^https?:\/\//.test(address) ? address : `http://${address}`;
    const { code, output } = await sandbox.run(
      process.execPath,
      [CAMERA, findBrowser(), url, `${sandbox.tmp}/${prefix}`],
      {
        signal,
      },
    );
    // If the project's command has ended by now, its output explains a missing page better than
    // the camera's does.
    if (code !== 0) throw new Error(complaint || output.trim().slice(-1000));
    const taken: Artifacts = { screenshots: [] };
    // Sorted as text, which sets the order of the screenshots.
    for (const name of (await readdir(outside)).sort()) {
      const contentType = TYPES[path.extname(name)];
      if (!contentType || !name.startsWith(prefix)) continue;
      const place = path.join(outside, name);
      const content = await readHandedOut(place, LARGEST);
      const record = {
        name: name.slice(prefix.length),
        contentType,
        module: ARTIFACTS,
        visibility: "private" as const,
      };
      const { id, status } = await files.store(account, record, content);
      // Before the status is looked at, so a file that isn't kept goes too.
      await rm(place, { recursive: true, force: true });
      if (status !== "clean") continue;
      if (contentType === "video/webm") taken.video = id;
      else taken.screenshots?.push(id);
    }
    return taken;
  } finally {
    // Also after a failure, else the project would run on.
    done.abort(new Error("The pictures are taken."));
  }
}
