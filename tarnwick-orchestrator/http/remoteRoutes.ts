/*
 * Lets a window open and close links to other hosts, add ports to them and send a package over.
 * Each body passes its schema in readBody before a link or the package is touched. /package tells
 * the digest and the id of this computer, and /send hands sendTo either a download or this
 * computer's own archive.
 */
import { createReadStream } from "node:fs";
import { Hono } from "hono";
import { z } from "zod";
import type { OwnPackage } from "../../src/lib/orchestratorApi.ts";
import { canPackFor, type ServicePackage } from "../../system/servicePackage.ts";
import { computerId } from "../remote/computerId.ts";
import type { HostLinks } from "../remote/hostLinks.ts";
import { openDownload, sendTo } from "../remote/sendToHost.ts";
import { readBody } from "./json.ts";

/** Names a host as the addresses of its folders do. */
const hostBody = z.object({ host: z.string().min(1) });
const linkBody = z.object({ folder: z.string() });
/**
 * The socket name may hold letters, digits, underscores and hyphens, so no slash or dot gets in.
 * Port 0 passes, 65536 doesn't.
 */
const portBody = linkBody.extend({
  socket: z.string().regex(/^[\w-]+$/),
  port: z.int().min(0).max(65_535),
});
const packageBody = z.object({ platform: z.string() });
/** Without an address, this computer's own package. */
const sendBody = z.object({ url: z.url({ protocol: /^https?$/ }).optional(), ssh: z.array(z.string()) });

/** What the window needs of this computer to work on another one. */
export function remoteRoutes(links: HostLinks, servicePackage: ServicePackage, dataDir: string): Hono {
  const routes = new Hono();
  routes.post("/links", async (context) => {
    const { host } = await readBody(context, hostBody);
    return context.json(await links.open(host));
  });
  routes.post("/links/close", async (context) => {
    await links.close((await readBody(context, linkBody)).folder);
    return context.body(null, 204);
  });
  routes.post("/ports", async (context) => {
    const { folder, socket, port } = await readBody(context, portBody);
    return context.json(await links.addPort(folder, socket, port));
  });
  routes.post("/package", async (context) => {
    const { platform } = await readBody(context, packageBody);
    // For a platform that canPackFor turns down, the digest isn't worked out and the answer holds
    // null in its place.
    const sha256 = canPackFor(platform) ? await servicePackage.digest() : null;
    return context.json({ sha256, computer: await computerId(dataDir) } satisfies OwnPackage);
  });
  routes.post("/send", async (context) => {
    const { url, ssh } = await readBody(context, sendBody);
    const { signal } = context.req.raw;
    // The request's signal goes into both the download and sendTo, so that neither goes on for a
    // caller who has hung up.
    const content = url ? await openDownload(url, signal) : createReadStream(servicePackage.archive);
    return context.json(await sendTo(ssh, content, signal));
  });
  return routes;
}
