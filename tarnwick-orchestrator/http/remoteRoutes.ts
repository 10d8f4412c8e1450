import { Hono } from "hono";
import { z } from "zod";
import type { HostLinks } from "../remote/hostLinks.ts";
import { sendDownload } from "../remote/sendDownload.ts";
import { readBody } from "./json.ts";

/** As in the addresses of its folders. */
const hostBody = z.object({ host: z.string().min(1) });
const linkBody = z.object({ folder: z.string() });
const portBody = linkBody.extend({
  socket: z.string().regex(/^[\w-]+$/),
  port: z.int().min(0).max(65_535),
});
const sendBody = z.object({ url: z.url({ protocol: /^https?$/ }), ssh: z.array(z.string()) });

/** What the window needs of this computer to work on another one. */
export function remoteRoutes(links: HostLinks): Hono {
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
  routes.post("/send", async (context) => {
    const { url, ssh } = await readBody(context, sendBody);
    return context.json(await sendDownload(url, ssh, context.req.raw.signal));
  });
  return routes;
}
