/** Encryption with a key that only the system's keychain holds. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";

/** The operating system's keychain. Never a plain-text store. */
export interface SafeStorage {
  canEncrypt(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws when the data was not encrypted here. */
  decrypt(data: Uint8Array): string;
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Asking a keychain that isn't there can be slow, and the shell stands still meanwhile. */
const RETRY_MS = 30_000;

/**
 * Give each program a service name of its own: two that create the key of one name at the same moment could
 * each encrypt with a different one.
 */
export function createSafeStorage(service: string): SafeStorage {
  let key: Buffer | null = null;
  let failedAt = Number.NEGATIVE_INFINITY;

  function findKey(): Buffer | null {
    if (key || performance.now() - failedAt < RETRY_MS) return key;
    try {
      key = loadOrCreateKey(service);
    } catch {
      failedAt = performance.now();
    }
    return key;
  }

  function requireKey(): Buffer {
    const found = findKey();
    if (!found) throw new Error("This computer has no keychain that can be used.");
    return found;
  }

  return {
    canEncrypt: () => findKey() !== null,
    encrypt(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv("aes-256-gcm", requireKey(), iv);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), body]);
    },
    decrypt(data) {
      const bytes = Buffer.from(data);
      const iv = bytes.subarray(0, IV_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", requireKey(), iv, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      const body = bytes.subarray(IV_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
    },
  };
}

function loadOrCreateKey(service: string): Buffer {
  // On Linux the library would fall back to the kernel's keyring, which forgets everything at a restart.
  const entry = new Entry(service, "encryption-key", { linux: { store: "secret-service" } });
  let stored = entry.getPassword();
  if (stored === null) {
    entry.setPassword(randomBytes(KEY_BYTES).toString("base64"));
    stored = entry.getPassword();
  }
  const key = Buffer.from(stored ?? "", "base64");
  if (key.length !== KEY_BYTES) throw new Error("The keychain holds no usable key.");
  return key;
}
