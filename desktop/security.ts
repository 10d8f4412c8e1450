/** What pages of the shell's own windows may load, reach and open. */
import type { BuildSettings } from "../src/lib/buildSettings.ts";
import type { HeaderList, HostWindow, Platform, ResponseInfo } from "./platform/types.ts";

/** Reply headers that the UI reads; everything else stays hidden from a page of another origin. */
const EXPOSED_HEADERS = [
  "x-request-id",
  "x-varo-request-id",
  "x-varo-provider",
  "x-varo-model",
  "x-varo-route",
  "x-varo-tier",
].join(", ");

export const isWebAddress = (url: string): boolean => url.startsWith("http://") || url.startsWith("https://");

export function isLoopback(url: URL): boolean {
  return ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname);
}

/** Policy of the UI's page. A control plane on this machine is plain http, so it is named where https is. */
function rendererCsp(controlPlaneBase: string): string {
  const url = new URL(controlPlaneBase);
  const local = isLoopback(url) ? ` ${url.origin}` : "";
  return [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https:${local}`,
    "font-src 'self' data:",
    `media-src 'self' blob: data: https:${local}`,
    "frame-src 'self' artifact: blob: data:",
    `connect-src 'self' blob: https: wss: ws://localhost:* ws://127.0.0.1:* http://localhost:* http://127.0.0.1:*${local}`,
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'self'",
  ].join("; ");
}

export interface ResponsePolicyOptions {
  settings: Pick<BuildSettings, "controlPlaneBase" | "webAppBase">;
  isDev: boolean;
  /** The local service guards itself by origin; its replies are never opened to other pages. */
  orchestratorBase: string;
}

/** Whether the UI may read replies of this address across origins. */
function createCorsTest({ settings, isDev, orchestratorBase }: ResponsePolicyOptions) {
  // On this machine other services share the host name, so there the port counts too.
  const opened = new Set<string>();
  for (const base of [settings.controlPlaneBase, settings.webAppBase]) {
    const url = new URL(base);
    opened.add(isLoopback(url) ? url.host : url.hostname);
  }
  opened.add(`www.${new URL(settings.webAppBase).hostname}`);
  const orchestratorPort = URL.parse(orchestratorBase)?.port;

  return (address: string): boolean => {
    const url = URL.parse(address);
    if (!url) return false;
    if (!isLoopback(url)) return opened.has(url.hostname);
    return opened.has(url.host) || (isDev && url.port !== orchestratorPort);
  };
}

export function createResponsePolicy(options: ResponsePolicyOptions) {
  const csp = rendererCsp(options.settings.controlPlaneBase);
  const isOpened = createCorsTest(options);

  return ({ url, mainFrame, headers }: ResponseInfo): HeaderList => {
    let result = [...headers];
    if (mainFrame && url.startsWith("app://")) {
      result = result.filter(([name]) => name.toLowerCase() !== "content-security-policy");
      result.push(["Content-Security-Policy", csp]);
    }
    if (!isOpened(url)) return result;
    result = result.filter(([name]) => !name.toLowerCase().startsWith("access-control-"));
    result.push(
      ["Access-Control-Allow-Origin", "*"],
      ["Access-Control-Allow-Methods", "GET, POST, PUT, PATCH, DELETE, OPTIONS"],
      ["Access-Control-Allow-Headers", "*, authorization, content-type"],
      ["Access-Control-Expose-Headers", EXPOSED_HEADERS],
    );
    return result;
  };
}

/** Keeps a window on its own pages; web addresses that it asks for open in the user's browser. */
export function lockDown(
  platform: Platform,
  window: HostWindow,
  isAllowedUrl: (url: string) => boolean,
): void {
  window.setNavigationPolicy({
    allowNavigation: isAllowedUrl,
    refused: (url) => {
      if (isWebAddress(url)) platform.openExternal(url).catch(() => {});
    },
  });
}
