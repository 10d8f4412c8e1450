import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { failure } from "./errors.ts";

/** A third of a second of a processor. */
export const PASSWORD_COST = 2 ** 15;
const MAX_MEMORY = 128 * 1024 * 1024;
const KEY_LENGTH = 32;

/** A password takes a third of a second of a core: hundreds at once would keep everybody waiting. */
const MAX_DERIVING = 12;
let deriving = 0;

async function derive(password: string, salt: Buffer, options: ScryptOptions): Promise<Buffer> {
  if (deriving >= MAX_DERIVING) {
    throw failure(429, "Many people are signing in at the moment. Try again in a few seconds.");
  }
  deriving += 1;
  try {
    return await promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)(
      password.normalize("NFKC"),
      salt,
      KEY_LENGTH,
      { ...options, maxmem: MAX_MEMORY },
    );
  } finally {
    deriving -= 1;
  }
}

/** "scrypt:N:r:p:salt:key", so that stored passwords survive a change of the cost. */
export async function hashPassword(password: string, cost: number): Promise<string> {
  const [N, r, p] = [cost, 8, 3];
  const salt = randomBytes(16);
  const key = await derive(password, salt, { N, r, p });
  return ["scrypt", N, r, p, salt.toString("hex"), key.toString("hex")].join(":");
}

/** Without a stored password nothing is right, and that takes equally long. */
export async function verifyPassword(password: string, expected: string | undefined): Promise<boolean> {
  const stored = expected ?? (await decoyHash());
  const [, N, r, p, salt = "", key = ""] = stored.split(":");
  const options = { N: Number(N), r: Number(r), p: Number(p) };
  return timingSafeEqual(await derive(password, Buffer.from(salt, "hex"), options), Buffer.from(key, "hex"));
}

let decoy: Promise<string> | undefined;
const decoyHash = () => {
  decoy ??= hashPassword(randomBytes(16).toString("hex"), PASSWORD_COST).catch((error) => {
    decoy = undefined;
    throw error;
  });
  return decoy;
};
