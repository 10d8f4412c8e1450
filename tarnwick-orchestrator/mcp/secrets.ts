import { readFile } from "node:fs/promises";
import { createJsonFile } from "../../system/jsonFile.ts";
import { KeychainError, type SafeStorage } from "../../system/safeStorage.ts";

type Entries = Record<string, string>;

function isEntries(value: unknown): value is Entries {
  return (
    typeof value === "object" &&
    value !== null &&
    Object.values(value).every((entry) => typeof entry === "string")
  );
}

/** null when there is no such entry, or none that can be read here. Rejects with a `KeychainError`. */
async function decryptEntry(storage: SafeStorage, entries: Entries, name: string): Promise<string | null> {
  if (!Object.hasOwn(entries, name)) return null;
  try {
    return await storage.decrypt(Buffer.from(entries[name] ?? "", "base64"));
  } catch (error) {
    if (error instanceof KeychainError) throw error;
    return null;
  }
}

/** The named secrets, as far as the user keeps them in the application. */
export async function readSecrets(
  file: string,
  storage: SafeStorage,
  names: readonly string[],
): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  if (!file || names.length === 0) return found;
  const entries: unknown = await readFile(file, "utf8")
    .then(JSON.parse)
    .catch(() => null);
  if (!isEntries(entries)) return found;
  for (const name of names) {
    const value = await decryptEntry(storage, entries, name);
    if (value !== null) found.set(name, value);
  }
  return found;
}

/** The service's own secrets. Without a keychain they last as long as the process: never in plain text on disk. */
export class SecretVault {
  readonly #storage: SafeStorage;
  readonly #memory = new Map<string, string | null>();
  readonly #file: ReturnType<typeof createJsonFile<Entries>>;

  constructor(file: string, storage: SafeStorage) {
    this.#storage = storage;
    this.#file = createJsonFile<Entries>(file, { empty: () => ({}), isValid: isEntries, mode: 0o600 });
  }

  async get(name: string): Promise<string | null> {
    const known = this.#memory.get(name);
    if (known !== undefined) return known;
    try {
      const value = await decryptEntry(this.#storage, await this.#file.read(), name);
      this.#memory.set(name, value);
      return value;
    } catch {
      // The keychain may open later.
      return null;
    }
  }

  async set(name: string, value: string | null): Promise<void> {
    this.#memory.set(name, value);
    const encrypted = value === null ? null : await this.#storage.encrypt(value).catch(() => undefined);
    if (encrypted === undefined) return;
    await this.#file.update((entries) => {
      const { [name]: _, ...rest } = entries;
      return encrypted ? { ...rest, [name]: Buffer.from(encrypted).toString("base64") } : rest;
    });
  }
}
