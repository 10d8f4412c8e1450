/** The way to other computers. In many companies it leads through a proxy, which Node.js doesn't ask by itself. */
import http from "node:http";
import { setFlagsFromString } from "node:v8";
import type { EnvHttpProxyAgent } from "undici";
import { withoutProxyToSelf } from "./childEnv.ts";

// `fetch` reads answers with a parser in WebAssembly, which V8 optimizes after a few requests. That takes longer than all
// requests of most processes together, so here it comes when a hundred times as much was read.
setFlagsFromString("--wasm-tiering-budget=1300000000");

/** A model that reads a long conversation anew, or serves others first, says nothing for so long. */
export const MOST_SILENCE_MS = 30 * 60_000;

export interface ProxySettings {
  http_proxy: string;
  https_proxy: string;
  no_proxy: string;
}

/** Reads the variables as curl does: a proxy may be named without "http://". Empty for none, or one of another kind. */
export function proxySettings(env: NodeJS.ProcessEnv): ProxySettings {
  const read = (...names: string[]) => {
    const named = names.map((name) => env[name]).find(Boolean) ?? "";
    const address = named && !named.includes("://") ? `http://${named}` : named;
    return /^https?:/i.test(address) && URL.canParse(address) ? address : "";
  };
  return {
    http_proxy: read("http_proxy", "HTTP_PROXY"),
    https_proxy: read("https_proxy", "HTTPS_PROXY"),
    no_proxy: withoutProxyToSelf(env).no_proxy ?? "",
  };
}

/**
 * For whole processes. The control plane isn't one of them: it looks itself where a name leads before it connects, and
 * a proxy would go anywhere.
 */
export function goThroughProxy(): void {
  const settings = proxySettings(process.env);
  if (settings.http_proxy || settings.https_proxy) http.setGlobalProxyFromEnv({ ...settings });
}

/** Proxies lead out of the house. Whoever names one rarely lists what stands inside. */
const INSIDE = /^[^.]+$|\.(local|lan|home|internal)$|^(10|192\.168|172\.(1[6-9]|2\d|3[01]))(\.\d+)+$/;

export const isInside = (address: string | URL): boolean => INSIDE.test(new URL(address).hostname);

type Way = "here" | "inside" | "out";
const wayTo = (address: string | URL): Way => {
  if (/^(localhost|127(\.\d+){3}|\[::1\])$/.test(new URL(address).hostname)) return "here";
  return isInside(address) ? "inside" : "out";
};

const agents = new Map<Way, Promise<EnvHttpProxyAgent>>();
let isWatched = false;

/** Pause between two looks at the clock. When far more time has passed, the computer was asleep. */
const LOOK_MS = 2000;
const SLEPT_MS = 15_000;

/** Connections to others don't outlive a sleep, and say nothing of it: whoever waits for an answer has to ask again. */
function watchForSleep(): void {
  if (isWatched) return;
  isWatched = true;
  let lookedAt = Date.now();
  setInterval(() => {
    const hasSlept = Date.now() - lookedAt > SLEPT_MS;
    lookedAt = Date.now();
    if (!hasSlept) return;
    for (const [way, agent] of agents) {
      if (way === "here") continue;
      agents.delete(way);
      void agent.then((opened) => opened.destroy(new Error("This computer was asleep.")));
    }
  }, LOOK_MS).unref();
}

const openAgent = async (isDirect: boolean): Promise<EnvHttpProxyAgent> => {
  const { EnvHttpProxyAgent } = await import("undici");
  const { http_proxy, https_proxy, no_proxy } = proxySettings(process.env);
  return new EnvHttpProxyAgent({
    httpProxy: http_proxy,
    httpsProxy: https_proxy,
    noProxy: isDirect ? "*" : no_proxy,
    // Many proxies refuse tunnels to anything but https.
    proxyTunnel: false,
    headersTimeout: MOST_SILENCE_MS,
    bodyTimeout: MOST_SILENCE_MS,
  });
};

/** For model servers: `fetch` itself gives up after five minutes. Lost connections are noticed sooner all the same. */
export async function patientFetch(address: string | URL, init: RequestInit): Promise<Response> {
  const way = wayTo(address);
  watchForSleep();
  const agent = agents.get(way) ?? openAgent(way === "inside");
  agents.set(way, agent);
  return fetch(address, { ...init, dispatcher: await agent } as RequestInit);
}
