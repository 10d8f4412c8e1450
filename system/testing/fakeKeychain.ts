import { KeychainError, type SafeStorage } from "../safeStorage.ts";

/** Hides texts from a glance at the file and, like a real keychain, can't read what another owner wrote. */
export function createFakeKeychain(owner = 1): SafeStorage {
  const mask = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0x5a);
  return {
    unlock: async () => {},
    encrypt: async (text) => Uint8Array.of(owner, ...mask(Buffer.from(text))),
    async decrypt([writer, ...bytes]) {
      if (writer !== owner) throw new Error("encrypted by someone else");
      return Buffer.from(mask(Uint8Array.from(bytes))).toString();
    },
  };
}

/** As on a computer without one, or with one that the user doesn't unlock. */
export function createClosedKeychain(isLocked = false): SafeStorage {
  const refuse = async () => {
    throw new KeychainError(isLocked);
  };
  return { unlock: refuse, encrypt: refuse, decrypt: refuse };
}
