import { createHash, randomBytes, randomInt } from "node:crypto";

export const newId = (kind: string): string => `${kind}_${randomBytes(12).toString("base64url")}`;

export const newSecret = (kind: string): string => `${kind}_${randomBytes(32).toString("base64url")}`;

/** How a secret of `newSecret` is stored. It is random and long, so a fast hash can't be guessed back. */
export const hashSecret = (secret: string): string => createHash("sha256").update(secret).digest("hex");

/** Code that a person compares or types: no vowels (no words), nothing that looks like a digit. */
export function newHumanCode(groups = 2, length = 4): string {
  const alphabet = "BCDFGHJKLMNPQRSTVWXZ";
  const group = () => Array.from({ length }, () => alphabet[randomInt(alphabet.length)]).join("");
  return Array.from({ length: groups }, group).join("-");
}
