/**
 * Pages that an agent has opened reach only what their frame names: the browser holds them to it, but for where the frame
 * itself is led. It tells of the frame's demand with each request for a page.
 */
import type { Protocol } from "puppeteer-core";
import { isNamedBy } from "../../../src/lib/framedPolicy.ts";

type Headers = Protocol.Network.Headers;

const demandOf = (headers: Headers): string =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === "sec-required-csp")?.[1] ?? "";

/** The browser shows a page in such a frame only if the page agrees. */
export const agreementTo = (headers: Headers): Protocol.Fetch.HeaderEntry[] =>
  demandOf(headers) ? [{ name: "allow-csp-from", value: "*" }] : [];

/** What stands in the frame instead of a page that it may not go to; null for all others. */
export function keptReply(
  address: string,
  headers: Headers,
): Protocol.Fetch.FulfillRequestRequest | object | null {
  const demand = demandOf(headers);
  const url = new URL(address);
  const [, sources = ""] = /default-src ([^;]*)/.exec(demand) ?? [];
  if (!demand || sources.split(" ").some((source) => isNamedBy(source, url))) return null;
  const message = JSON.stringify({ __twdevtools: true, kind: "kept", payload: { url: url.origin } });
  const page = `<!doctype html><meta charset="utf-8"><title>Not opened</title>
<style>:root{color-scheme:light dark}body{font:14px/1.5 system-ui,sans-serif;margin:15vh auto;max-width:42ch;padding:0 16px}</style>
<p>An agent opened this page, and it wanted to go to another host. Its address may carry what the agent has read.</p>
<script>parent.postMessage(${message.replaceAll("<", "\\u003c")}, "*")</script>`;
  return {
    responseCode: 403,
    responseHeaders: [{ name: "content-type", value: "text/html; charset=utf-8" }, ...agreementTo(headers)],
    body: Buffer.from(page).toString("base64"),
  };
}
