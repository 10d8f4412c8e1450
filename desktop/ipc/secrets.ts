/** Secrets by name, encrypted by the system's keychain. Names are in the clear, values never. */
import path from "node:path";
import { createJsonFile } from "../../system/jsonFile.ts";
import { KeychainError } from "../../system/safeStorage.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";

/**
 * Maps each name to the base64 text of its encrypted value.
 */
type SecretMap = Record<string, string>;

export function registerSecretIpc(platform: Platform): void {
  const { ipc, safeStorage } = platform;
  const store = createJsonFile<SecretMap>(path.join(platform.app.folder("userData"), "secrets.json"), {
    empty: () => ({}),
    isValid: isSecretMap,
    mode: 0o600,
  });

  handle(ipc, "secret:set", async (_event, name, value) => {
    if (typeof name !== "string" || name === "" || typeof value !== "string") return false;
    try {
      // Encryption comes before the store is touched, so when it fails the file keeps its old
      // entry. Base64 lets the encrypted bytes sit in JSON as a string.
      const encrypted = Buffer.from(await safeStorage.encrypt(value)).toString("base64");
      await store.update((secrets) => withEntry(secrets, name, encrypted));
      return true;
    } catch (error) {
      // The user can help.
      if (error instanceof KeychainError && error.isLocked) throw error;
      return false;
    }
  });

  handle(ipc, "secret:get", async (_event, name) => {
    const secrets = await store.read();
    // Only own entries count: a name such as "toString" answers null instead of reaching what
    // every object inherits.
    if (typeof name !== "string" || !Object.hasOwn(secrets, name)) return null;
    try {
      return await safeStorage.decrypt(Buffer.from(secrets[name] ?? "", "base64"));
    } catch {
      // A value that can't be decrypted looks to the caller just like a name that isn't there.
      return null;
    }
  });

  handle(ipc, "secret:list", async () => Object.keys(await store.read()));

  handle(ipc, "secret:delete", async (_event, name) => {
    await store.update((secrets) =>
      Object.hasOwn(secrets, String(name)) ? withEntry(secrets, String(name), undefined) : null,
    );
    return true as const;
  });
}

/**
 * Goes through a Map and fromEntries because a plain assignment to "__proto__" would set no entry;
 * here it becomes a key like others. The given object stays unchanged, and a replaced name keeps
 * its place in the order.
 */
function withEntry(secrets: SecretMap, name: string, value: string | undefined): SecretMap {
  const entries = new Map(Object.entries(secrets));
  if (value === undefined) entries.delete(name);
  else entries.set(name, value);
  return Object.fromEntries(entries);
}

/**
 * An empty object passes; a single entry that isn't a string fails the whole map.
 */
function isSecretMap(value: unknown): value is SecretMap {
  return (
    typeof value === "object" &&
    value !== null &&
    !Array.isArray(value) &&
    Object.values(value).every((entry) => typeof entry === "string")
  );
}
