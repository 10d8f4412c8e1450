/** For whoever has just joined: how they get the application, and how it finds this server. */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { Readable } from "node:stream";
import { html } from "hono/html";
import { teamLink } from "../../src/lib/teamLink.ts";
import type { App, Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { type Html, page } from "../shared/page.ts";
import { requireSession } from "./session.ts";

const ROOT = path.resolve(import.meta.dirname, "../..");
const ARCHIVE = "/auth/application/tarnwick.tar.gz";

const applicationPage = (address: string): Html =>
  page(
    { title: "Get Tarnwick" },
    html`<h1>Now get Tarnwick</h1>
      <p class="muted">You have an account here. You work in the application on your own computer.</p>
      <section class="card">
        <h2>1. Install it</h2>
        <p>You need git and Node.js 20 or later, on Linux or macOS.</p>
        <a class="button" href="${ARCHIVE}">Download Tarnwick</a>
        <p class="below">Then start it in a terminal, from where it was saved:</p>
        <pre>tar xzf tarnwick.tar.gz
tarnwick/tarnwick</pre>
        <p class="muted small">The first start takes some minutes.</p>
      </section>
      <section class="card">
        <h2>2. Connect it to your team</h2>
        <a class="button primary" href="${teamLink(address)}">Open Tarnwick</a>
        <p class="below">Nothing opens? Choose “Use my team's server” in Tarnwick and enter this address:</p>
        <p class="note">${address}</p>
      </section>
      <p class="below"><a href="/dashboard">Your account</a></p>`,
  );

export function mountApplicationPage(app: App, { db, address }: Services): void {
  app.use("/auth/application/*", requireSession(db));
  app.get("/auth/application", (c) => c.html(applicationPage(address())));

  /** The version that runs here: the two understand each other. */
  app.get(ARCHIVE, (c) => {
    if (!existsSync(path.join(ROOT, ".git")))
      throw failure(404, "This server has no copy to give away. Ask whoever runs it for Tarnwick.");
    const args = ["-c", "safe.directory=*", "archive", "--format=tar.gz", "--prefix=tarnwick/", "HEAD"];
    const git = spawn("git", args, { cwd: ROOT, stdio: ["ignore", "pipe", "inherit"] });
    git.on("error", (error) => git.stdout.destroy(error));
    return c.body(Readable.toWeb(git.stdout) as ReadableStream, 200, { "content-type": "application/gzip" });
  });
}
