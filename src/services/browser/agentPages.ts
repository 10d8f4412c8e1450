/**
 * Pages of servers on this computer that an agent has opened. The agent may have written them, with all that it has read in
 * them, so they reach this computer and the hosts that the user has agreed to.
 */
import { createLocalStore } from "../localStore.ts";
import { isLocal } from "./address.ts";

const readTexts = (stored: unknown): string[] =>
  Array.isArray(stored) ? stored.filter((entry) => typeof entry === "string") : [];
const servers = createLocalStore<string[]>({ key: "tw.browser.agentServers", read: readTexts });
const hosts = createLocalStore<string[]>({ key: "tw.browser.agreedHosts", read: readTexts });
const MOST_KEPT = 200;

const joined = (list: readonly string[], more: readonly string[]): string[] =>
  [...new Set([...list, ...more])].slice(-MOST_KEPT);

export function noteAgentPage(url: string): void {
  const page = URL.parse(url);
  if (page && isLocal(page)) servers.set((list) => joined(list, [page.origin]));
}

/** The user opens it himself. */
export function letOut(url: string): void {
  const origin = URL.parse(url)?.origin;
  servers.set((list) => list.filter((server) => server !== origin));
}

export const agreeToHosts = (more: readonly string[]): void => hosts.set((list) => joined(list, more));

export const isKeptHere = (url: string): boolean => servers.get().includes(URL.parse(url)?.origin ?? "");
export const onAgentPagesChange = servers.subscribe;

export function isAgreed(url: string): boolean {
  const page = URL.parse(url);
  return page !== null && (isLocal(page) || hosts.get().includes(page.host));
}

/** Not "*.localhost": there, the service hands on pages of other hosts. */
const HERE = ["localhost:*", "127.0.0.1:*"];

/** What the page's frame demands of everything in it; null where it may reach all. `address`: where the frame gets it. */
export function policyOf(url: string, address: string): string | null {
  if (!isKeptHere(url)) return null;
  const own = [url, address].flatMap((place) => URL.parse(place)?.host ?? []);
  const schemes = ["http", "https", "ws", "wss"];
  const places = [...HERE, ...own, ...hosts.get()].flatMap((host) =>
    schemes.map((scheme) => `${scheme}://${host}`),
  );
  const sources = `'self' ${[...new Set(places)].join(" ")}`;
  return `default-src ${sources} data: blob: 'unsafe-inline' 'unsafe-eval'; form-action ${sources}`;
}
