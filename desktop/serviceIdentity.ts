/** Asks the program at a service's address who it is. */
import http from "node:http";
import https from "node:https";
import { isOwnListener } from "../system/tcpOwner.ts";

export interface ServiceIdentity {
  ok: boolean;
  build?: string;
  pid?: number;
  /** The application's instance that started the service; none when it was started by hand. */
  instance?: string;
}

const PROBE_TIMEOUT_MS = 1500;
const MAX_IDENTITY_LENGTH = 4096;

export const probeHealth = async (base: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> =>
  (await probeIdentity(base, timeoutMs)).ok;

/**
 * Another user's program is never taken for a service. Each probe has a connection of its own: a kept one outlives
 * the listener.
 */
export function probeIdentity(base: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<ServiceIdentity> {
  return new Promise((resolve) => {
    const failed = () => resolve({ ok: false });
    const isSecure = base.startsWith("https:");
    const port = Number(new URL(base).port) || (isSecure ? 443 : 80);
    const { get } = isSecure ? https : http;
    const request = get(`${base}/health`, { agent: false, timeout: timeoutMs }, (response) => {
      const status = response.statusCode ?? 500;
      let text = "";
      response.setEncoding("utf8");
      response.on("data", (chunk: string) => {
        if (text.length < MAX_IDENTITY_LENGTH) text += chunk;
      });
      response.on("end", () => {
        const isOurs = status >= 200 && status < 300 && isOwnListener(port);
        resolve(isOurs ? parseIdentity(text) : { ok: false });
      });
      response.on("error", failed);
    });
    request.on("timeout", () => request.destroy());
    request.on("error", failed);
    request.on("close", failed);
  });
}

function parseIdentity(text: string): ServiceIdentity {
  try {
    const { build, pid, instance } = JSON.parse(text);
    return {
      ok: true,
      ...(typeof build === "string" && { build }),
      ...(typeof pid === "number" && { pid }),
      ...(typeof instance === "string" && { instance }),
    };
  } catch {
    return { ok: true };
  }
}
