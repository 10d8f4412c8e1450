/**
 * How the keys of model servers lie in the settings file: sealed by the system's keychain where the control plane serves
 * one user, else with the vault's key.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { writeFileAtomic } from "../../system/atomicFile.ts";
import { createSafeStorage, KeychainError, type SafeStorage } from "../../system/safeStorage.ts";
import { createSerial } from "../../system/serial.ts";
import { type Settings, servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import type { Vault } from "../shared/vault.ts";

export interface KeptKeys {
  /** What is sealed already stays as it is. */
  seal(key: string): Promise<string>;
  /** For one that lies readable: waits for no keychain, which may ask the user first. */
  sealAtOnce(key: string): string;
  /** Answers the key. One that lies readable, as in the environment and in files written by hand, is taken as it is. */
  open(kept: string): Promise<string>;
}

const BY_KEYCHAIN = "keychain:";
const BY_VAULT = "vault:";
const isSealed = (key: string) => key.startsWith(BY_KEYCHAIN) || key.startsWith(BY_VAULT);

export function createKeptKeys(
  settings: Settings,
  vault: Vault,
  keychain: SafeStorage = createSafeStorage("Tarnwick control plane"),
): KeptKeys {
  const sealAtOnce = (key: string) => (!key || isSealed(key) ? key : BY_VAULT + vault.seal(key));
  return {
    sealAtOnce,
    async seal(key) {
      if (!key || isSealed(key)) return key;
      if (servesOneUser(settings)) {
        try {
          return BY_KEYCHAIN + Buffer.from(await keychain.encrypt(key)).toString("base64");
        } catch (error) {
          // Servers and containers have none.
          if (!(error instanceof KeychainError) || error.isLocked) throw readable(error);
        }
      }
      return sealAtOnce(key);
    },
    async open(kept) {
      if (kept.startsWith(BY_VAULT)) return vault.open(kept.slice(BY_VAULT.length));
      if (!kept.startsWith(BY_KEYCHAIN)) return kept;
      try {
        return await keychain.decrypt(Buffer.from(kept.slice(BY_KEYCHAIN.length), "base64"));
      } catch (error) {
        throw readable(error);
      }
    },
  };
}

const readable = (error: unknown) =>
  failure(
    424,
    error instanceof KeychainError
      ? `The model server's key can't be used. ${error.message}`
      : "The model server's key can't be read. Enter it again under Settings → Models.",
  );

type Stored = { models?: Partial<Settings["models"]> };
const writing = createSerial();

/** Changes the models' part of the settings file, beside what else stands there. */
export async function changeModelsFile(
  dataFolder: string,
  change: (models: NonNullable<Stored["models"]>) => Promise<Stored["models"] | null>,
): Promise<void> {
  const file = path.join(dataFolder, "settings.json");
  await writing(file, async () => {
    const stored = JSON.parse(await readFile(file, "utf8").catch(() => "{}")) as Stored;
    const models = await change(stored.models ?? {});
    if (models)
      await writeFileAtomic(file, `${JSON.stringify({ ...stored, models }, null, 2)}\n`, { mode: 0o600 });
  });
}

/**
 * Keys that an earlier version, or the owner by hand, has written out. The vault takes them at once, the keychain as
 * soon as it can be used, at this start or a later one.
 */
export async function sealWrittenKeys(dataFolder: string, keys: KeptKeys): Promise<void> {
  const inVault = new Set<string>();
  await changeKeys(dataFolder, (key) => {
    const sealed = keys.sealAtOnce(key);
    if (sealed.startsWith(BY_VAULT)) inVault.add(sealed);
    return sealed;
  });
  for (const key of inVault) {
    // The file stays free for what the user saves while the keychain asks for its password.
    const sealed = await keys.seal(await keys.open(key));
    if (sealed.startsWith(BY_KEYCHAIN))
      await changeKeys(dataFolder, (current) => (current === key ? sealed : current));
  }
}

const changeKeys = (dataFolder: string, change: (key: string) => string): Promise<void> =>
  changeModelsFile(dataFolder, async (models) => {
    const { key = "", media } = models;
    const next = { key: change(key), mediaKey: change(media?.key ?? "") };
    if (next.key === key && next.mediaKey === (media?.key ?? "")) return null;
    return {
      ...models,
      ...(key && { key: next.key }),
      ...(media && { media: { ...media, ...(media.key && { key: next.mediaKey }) } }),
    };
  });
