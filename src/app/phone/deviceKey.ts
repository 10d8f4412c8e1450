/*
 * Returns the stored device key, or makes a random one and stores it when there is none.
 */
import { readStorage, writeStorage } from "../../services/localStore.ts";

const KEY = "tarnwick.remoteDeviceKey";
/**
 * Keeps the key the same for this run even if storage does not hold it.
 */
let made: string | undefined;

/** Names this installation to the cloud, across restarts. */
export function getRemoteDeviceKey(): string {
  const stored = readStorage(KEY);
  if (stored) return stored;
  if (!made) {
    const bytes = crypto.getRandomValues(new Uint8Array(24));
    // Padding gives each byte two digits, so 24 bytes make 48.
    made = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  }
  writeStorage(KEY, made);
  return made;
}
