import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  hkdfSync,
  randomBytes,
  timingSafeEqual,
} from "node:crypto";
import path from "node:path";
import { failure } from "./errors.ts";
import { keepSecret } from "./secretFile.ts";

/** Keeps other people's secrets (keys of connectors, passwords of data sources) unreadable in the database and its copies. */
export interface Vault {
  seal(text: string): string;
  /** Fails when the text was sealed with another key, or changed since. */
  open(sealed: string): string;
  /** For addresses that open something without a sign-in. */
  sign(text: string): string;
  isSigned(text: string, signature: string): boolean;
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
const FORMAT = "v1.";

/** `folder` null: the key is gone with the process, as is the database. */
export function openVault(folder: string | null): Vault {
  const root = folder ? readKey(path.join(folder, "vault.key")) : randomBytes(KEY_BYTES);
  // One use, one key: a signature must tell nothing about the secrets.
  const keyFor = (use: string) => Buffer.from(hkdfSync("sha256", root, "", use, KEY_BYTES));
  const sealing = keyFor("seal");
  const signing = keyFor("sign");
  const signature = (text: string) => createHmac("sha256", signing).update(text).digest();
  return {
    seal(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv("aes-256-gcm", sealing, iv);
      const content = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return FORMAT + Buffer.concat([iv, cipher.getAuthTag(), content]).toString("base64url");
    },
    open(sealed) {
      try {
        const bytes = Buffer.from(sealed.slice(FORMAT.length), "base64url");
        const options = { authTagLength: TAG_BYTES };
        const decipher = createDecipheriv("aes-256-gcm", sealing, bytes.subarray(0, IV_BYTES), options);
        decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
        const content = bytes.subarray(IV_BYTES + TAG_BYTES);
        return Buffer.concat([decipher.update(content), decipher.final()]).toString("utf8");
      } catch {
        throw failure(
          500,
          "A stored secret can't be read: the control plane's key has changed. Enter the secret again.",
        );
      }
    },
    sign: (text) => signature(text).toString("base64url"),
    isSigned(text, given) {
      const [right, bytes] = [signature(text), Buffer.from(given, "base64url")];
      return bytes.length === right.length && timingSafeEqual(bytes, right);
    },
  };
}

function readKey(file: string): Buffer {
  const key = keepSecret(file, () => randomBytes(KEY_BYTES));
  if (key.length === KEY_BYTES) return key;
  // With a new key, every stored secret would be lost for good.
  throw new Error(`${file} is damaged. Put back a copy, or delete it and enter all stored secrets again.`);
}
