/** Wishes to open a folder of another computer, from links of other programs. */
import { createListeners } from "../../lib/listeners.ts";

export interface RemoteOpenRequest {
  host: string;
  /** "" leaves the choice to the user. */
  folder: string;
}

let pending: RemoteOpenRequest | null = null;
const listeners = createListeners();

export function requestRemoteOpen(host: string, folder: string): void {
  pending = { host, folder };
  listeners.notify();
}

export function takeRemoteOpenRequest(): RemoteOpenRequest | null {
  const request = pending;
  pending = null;
  return request;
}

export const onRemoteOpenRequest = listeners.add;
