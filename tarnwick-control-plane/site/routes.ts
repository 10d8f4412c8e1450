import { createReadStream, readFileSync } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import { raw } from "hono/html";
import { marked } from "marked";
import type { App, Group } from "../group.ts";
import { type Settings, servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { fileReply } from "../shared/fileReply.ts";
import { page } from "../shared/page.ts";
import { mountServiceDownloads } from "./serviceDownloads.ts";

const TYPES = { css: "text/css", js: "text/javascript", svg: "image/svg+xml" };
const FILES = ["site.css", "mark.svg", "forms.js", "phone.js", "timeZone.js"];
const readOwn = (file: string) => readFileSync(new URL(file, import.meta.url), "utf8");

export const siteGroup: Group = {
  mount(app, { settings }) {
    app.get("/", (c) => c.redirect("/dashboard"));
    app.get("/site/:file", (c) => {
      const file = c.req.param("file");
      if (!FILES.includes(file)) throw failure(404, "There is nothing at this address.");
      const type = TYPES[file.split(".").pop() as keyof typeof TYPES];
      return c.body(readOwn(file), 200, { "content-type": type });
    });
    const settingsFile = path.join((servesOneUser(settings) && settings.dataFolder) || "", "settings.json");
    const texts = {
      docs: "Every day",
      "docs/team": "Team",
      "docs/server": "Server",
      changelog: "Changelog",
    };
    for (const [place, title] of Object.entries(texts)) {
      app.get(`/${place}`, (c) => {
        const text = readOwn(`${path.basename(place)}.md`).replaceAll("{{settings}}", () => settingsFile);
        // Keys scroll only what can have the focus.
        const body = marked.parse(text, { async: false }).replaceAll("<pre>", '<pre tabindex="0">');
        return c.html(page({ title, width: "wide" }, raw(body)));
      });
    }
    mountDownloads(app, settings);
    mountServiceDownloads(app, settings, version);
  },
};

const { version } = JSON.parse(readOwn("../../package.json")) as { version: string };

/** Installers that the owner put into the data folder, for the application's updater. */
function mountDownloads(app: App, { dataFolder }: Settings): void {
  app.get("/downloads/desktop/:file{\\w[\\w.+-]*}", async (c) => {
    const name = c.req.param("file");
    const file = dataFolder && path.join(dataFolder, "downloads", "desktop", name);
    const found = file ? await stat(file).catch(() => null) : null;
    if (file && found?.isFile()) {
      return fileReply(c.req, found.size, (piece) => createReadStream(file, piece));
    }
    // Nothing published: the newest version is the one at hand, so nobody updates.
    if (/^(latest|early)-.*\.json$/.test(name)) {
      return c.json({ version, file: "none", size: 1, sha512: "0".repeat(128) });
    }
    throw failure(404, "There is no such download.");
  });
}
