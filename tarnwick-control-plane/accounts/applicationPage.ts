/** For whoever has just joined: how they get the application, and how it finds this server. */
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { Readable } from "node:stream";
import { html } from "hono/html";
import { teamLink } from "../../src/lib/teamLink.ts";
import type { App, Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { type Html, page } from "../shared/page.ts";
import { requireSession } from "./session.ts";

/**
 * Two folders up from this one: the root of the repository, where git runs.
 */
const ROOT = path.resolve(import.meta.dirname, "../..");
/**
 * Both the link on the page and the route. It lies below /auth/application/, so the session check
 * covers it.
 */
const ARCHIVE = "/auth/application/tarnwick.tar.gz";

/**
 * The keys are the names that Node.js gives to platforms. A system that isn't listed is shown
 * under its own name.
 */
const SYSTEMS: Record<string, string> = { linux: "Linux", darwin: "macOS", win32: "Windows" };

/** Installers that the owner has put into the data folder, as `npm run package` makes them. */
function listInstallers(dataFolder: string | null): { file: string; system: string }[] {
  // Stays null without a data folder. The list is then empty, and the page offers the sources.
  const folder = dataFolder && path.join(dataFolder, "downloads", "desktop");
  if (!folder || !existsSync(folder)) return [];
  return readdirSync(folder).flatMap((name) => {
    // "latest-linux-x64.json" gives "linux" and "x64", shown as "Linux (x64)". Other names, such
    // as those of the installers themselves, leave `system` empty and are passed over.
    const [, system = "", processor = ""] = /^latest-(\w+)-(\w+)\.json$/.exec(name) ?? [];
    if (!system) return [];
    const { file } = JSON.parse(readFileSync(path.join(folder, name), "utf8")) as { file: string };
    return [{ file, system: `${SYSTEMS[system] ?? system} (${processor})` }];
  });
}

/**
 * Needs at least one installer, as the command names the first. applicationPage sees to that.
 */
const withInstaller = (installers: ReturnType<typeof listInstallers>): Html => html`
        ${installers.map(({ file, system }) => html`<p><a class="button" href="/downloads/desktop/${file}">Download Tarnwick for ${system}</a></p>`)}
        <p class="below">Then install it in a terminal, from where it was saved:</p>
        <pre>sh ${installers[0]?.file}</pre>
        <p class="muted small">It needs git and Chromium, Chrome or Edge, and keeps itself current from here.</p>`;

const withSources = html`
        <p>You need git and Node.js 20 or later, on Linux or macOS.</p>
        <a class="button" href="${ARCHIVE}">Download Tarnwick</a>
        <p class="below">Then start it in a terminal, from where it was saved:</p>
        <pre>tar xzf tarnwick.tar.gz
tarnwick/tarnwick</pre>
        <p class="muted small">The first start takes some minutes.</p>`;

/**
 * The address appears twice: in the link that opens the application, and as text to enter by hand
 * if the link does nothing.
 */
const applicationPage = (address: string, installers: ReturnType<typeof listInstallers>): Html =>
  page(
    { title: "Get Tarnwick" },
    html`<h1>Now get Tarnwick</h1>
      <p class="muted">You have an account here. You work in the application on your own computer.</p>
      <section class="card">
        <h2>1. Install it</h2>
        ${installers.length > 0 ? withInstaller(installers) : withSources}
      </section>
      <section class="card">
        <h2>2. Connect it to your team</h2>
        <a class="button primary" href="${teamLink(address)}">Open Tarnwick</a>
        <p class="below">Nothing opens? Choose “Use my team's server” in Tarnwick and enter this address:</p>
        <p class="note">${address}</p>
      </section>
      <p class="below"><a href="/dashboard">Your account</a></p>`,
  );

/**
 * Hono runs handlers in the order they were added, so the session check has to come first. Its
 * pattern also matches /auth/application itself. The address and the installers are read for each
 * request, so a new installer shows without a restart.
 */
export function mountApplicationPage(app: App, { db, address, settings }: Services): void {
  app.use("/auth/application/*", requireSession(db));
  app.get("/auth/application", (c) =>
    c.html(applicationPage(address(), listInstallers(settings.dataFolder))),
  );

  /** The version that runs here: the two understand each other. */
  app.get(ARCHIVE, (c) => {
    // `git archive` needs the repository, which an installation from copied files doesn't have.
    if (!existsSync(path.join(ROOT, ".git")))
      throw failure(404, "This server has no copy to give away. Ask whoever runs it for Tarnwick.");
    // Git refuses a repository that belongs to another user unless its folder is listed as safe.
    // HEAD packs only what is committed, so local changes stay out. The prefix creates the folder
    // that the command on the page starts from.
    const args = ["-c", "safe.directory=*", "archive", "--format=tar.gz", "--prefix=tarnwick/", "HEAD"];
    const git = spawn("git", args, { cwd: ROOT, stdio: ["ignore", "pipe", "inherit"] });
    // Comes when git can't be started. Without a listener the error would end the whole server;
    // this way it only breaks off the download.
    git.on("error", (error) => git.stdout.destroy(error));
    // Passes the archive on while git still writes it, so it never lies in memory as a whole. The
    // status is fixed before git has finished.
    return c.body(Readable.toWeb(git.stdout) as ReadableStream, 200, { "content-type": "application/gzip" });
  });
}
