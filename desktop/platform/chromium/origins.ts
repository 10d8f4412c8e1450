/**
 * The product's own schemes and the addresses that stand for them.
 *
 * Chromium opens no unknown schemes, so each is served under a secure origin of its own, answered inside
 * the browser without any open port. Only this file knows both forms.
 */
import { ARTIFACT_ORIGIN } from "../../../src/lib/artifactUrl.ts";
import { UI_ORIGIN } from "../../../src/lib/uiOrigins.ts";

export const APP_ORIGIN = UI_ORIGIN;

/** Answered inside the browser under every origin: the asking script stands still until the shell has an answer. */
export const BLOCKING_PATH = "/.tarnwick-blocking";

const ORIGINS = [
  { scheme: "app", host: "bundle", origin: APP_ORIGIN },
  { scheme: "artifact", host: "localhost", origin: ARTIFACT_ORIGIN },
] as const;

export type ProductScheme = (typeof ORIGINS)[number]["scheme"];

/** `app://bundle/x` → `https://bundle.tarnwick.localhost/x`; other addresses stay as they are. */
export function toBrowserUrl(url: string): string {
  for (const { scheme, origin } of ORIGINS) {
    if (!url.startsWith(`${scheme}://`)) continue;
    const path = url.slice(scheme.length + 3).replace(/^[^/?#]*/, "");
    return origin + (path.startsWith("/") ? path : `/${path}`);
  }
  return url;
}

export function toProductUrl(url: string): string {
  for (const { scheme, host, origin } of ORIGINS) {
    if (url === origin || url.startsWith(`${origin}/`))
      return `${scheme}://${host}${url.slice(origin.length)}`;
  }
  return url;
}

/** "app://bundle" → "https://bundle.tarnwick.localhost", as headers name who asks or may read. */
export const toBrowserOrigin = (origin: string): string =>
  ORIGINS.find(({ scheme, host }) => origin === `${scheme}://${host}`)?.origin ?? origin;

export function schemeOf(browserUrl: string): ProductScheme | null {
  return ORIGINS.find(({ origin }) => browserUrl.startsWith(`${origin}/`))?.scheme ?? null;
}

/** Names the origins where a content security policy names the schemes. */
export function toBrowserPolicy(policy: string): string {
  return ORIGINS.reduce(
    (text, { scheme, origin }) => text.replace(new RegExp(`(?<=[\\s])${scheme}:(?=[\\s;]|$)`, "g"), origin),
    policy,
  );
}
