/** Encryption with a key that only the system's keychain holds. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { AsyncEntry } from "@napi-rs/keyring";

/** The operating system's keychain. Never a plain-text store. Each call rejects with a `KeychainError` without it. */
export interface SafeStorage {
  /** For what the user has just entered: the system may ask for the keychain's password now. */
  unlock(): Promise<void>;
  encrypt(text: string): Promise<Uint8Array>;
  /** Rejects when the data was not encrypted here. */
  decrypt(data: Uint8Array): Promise<string>;
}

export class KeychainError extends Error {
  readonly isLocked: boolean;

  constructor(isLocked: boolean) {
    super(
      isLocked
        ? "The system's keychain is locked. Unlock it and try again."
        : "This computer has no keychain that can be used.",
    );
    this.isLocked = isLocked;
  }
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Nobody wants to say no again and again to what runs in the background. */
const RETRY_MS = 30_000;

/**
 * Give each program a service name of its own: two that create the key of one name at the same moment could
 * each encrypt with a different one.
 */
export function createSafeStorage(service: string): SafeStorage {
  /** Asked for once, however many wait for it. */
  let key: Promise<Buffer> | null = null;
  let failure: { error: KeychainError; at: number } | null = null;

  function askForKey(): Promise<Buffer> {
    key ??= loadOrCreateKey(service).catch((cause: unknown) => {
      key = null;
      const error = new KeychainError((cause as { code?: string }).code === "NoStorageAccess");
      failure = { error, at: performance.now() };
      throw error;
    });
    return key;
  }

  return {
    async unlock() {
      await askForKey();
    },
    async encrypt(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv("aes-256-gcm", await askForKey(), iv);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), body]);
    },
    async decrypt(data) {
      if (!key && failure && performance.now() - failure.at < RETRY_MS) throw failure.error;
      const bytes = Buffer.from(data);
      const iv = bytes.subarray(0, IV_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", await askForKey(), iv, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      const body = bytes.subarray(IV_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
    },
  };
}

async function loadOrCreateKey(service: string): Promise<Buffer> {
  // On Linux the library would fall back to the kernel's keyring, which forgets everything at a restart.
  const entry = new AsyncEntry(service, "encryption-key", { linux: { store: "secret-service" } });
  let stored = await entry.getPassword();
  if (stored === null) {
    await entry.setPassword(randomBytes(KEY_BYTES).toString("base64"));
    stored = await entry.getPassword();
  }
  const key = Buffer.from(stored ?? "", "base64");
  if (key.length !== KEY_BYTES) throw new Error("The keychain holds no usable key.");
  return key;
}
