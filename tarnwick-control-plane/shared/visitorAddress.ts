import { isIPv6 } from "node:net";
import { getConnInfo } from "@hono/node-server/conninfo";
import type { Context } from "hono";
import type { Settings } from "../settings.ts";
import { isOwnAddress } from "./publicAddress.ts";

/**
 * Where somebody comes from, to count their tries. Behind a proxy on this computer all would come from there: its own
 * word, the last one in the header, counts. Whoever connects directly can write there what they like.
 */
export function visitorAddress(c: Context, { publicUrl }: Pick<Settings, "publicUrl">): string {
  const sender = (getConnInfo(c).remote.address ?? "unknown").replace(/^::ffff:/, "");
  const told = c.req.header("x-forwarded-for")?.split(",").at(-1)?.trim();
  const visitor = told && publicUrl && isOwnAddress(sender) ? told : sender;
  // One visitor has a whole network of them.
  return isIPv6(visitor) ? networkOf(visitor) : visitor;
}

/** The first half of the address. */
function networkOf(address: string): string {
  const [start = "", end] = new URL(`http://[${address.split("%")[0]}]`).hostname.slice(1, -1).split("::");
  const groups = start ? start.split(":") : [];
  const rest = end ? end.split(":") : [];
  const zeros = end === undefined ? 0 : 8 - groups.length - rest.length;
  return [...groups, ...Array<string>(zeros).fill("0"), ...rest].slice(0, 4).join(":");
}
