import { readFileSync } from "node:fs";
import { createJsonFile } from "../../system/jsonFile.ts";
import type { SafeStorage } from "../../system/safeStorage.ts";

type Entries = Record<string, string>;

function isEntries(value: unknown): value is Entries {
  return (
    typeof value === "object" &&
    value !== null &&
    Object.values(value).every((entry) => typeof entry === "string")
  );
}

function decryptEntry(storage: SafeStorage, entries: Entries, name: string): string | null {
  if (!Object.hasOwn(entries, name) || !storage.canEncrypt()) return null;
  try {
    return storage.decrypt(Buffer.from(entries[name] ?? "", "base64"));
  } catch {
    return null;
  }
}

/** Reads a secret that the user keeps in the application. */
export function readSecret(file: string, storage: SafeStorage, name: string): string | null {
  try {
    const entries: unknown = JSON.parse(readFileSync(file, "utf8"));
    return isEntries(entries) ? decryptEntry(storage, entries, name) : null;
  } catch {
    return null;
  }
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
    const value = decryptEntry(this.#storage, await this.#file.read(), name);
    this.#memory.set(name, value);
    return value;
  }

  async set(name: string, value: string | null): Promise<void> {
    this.#memory.set(name, value);
    await this.#file.update((entries) => {
      const { [name]: _, ...rest } = entries;
      if (value === null) return rest;
      if (!this.#storage.canEncrypt()) return null;
      return { ...rest, [name]: Buffer.from(this.#storage.encrypt(value)).toString("base64") };
    });
  }
}
