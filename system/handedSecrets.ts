/**
 * Secrets for a service, handed over by a pipe: every program of the user can read the environment that another one
 * was started with.
 */
import type { Writable } from "node:stream";
import { json } from "node:stream/consumers";
import { isSecretVariable } from "./childEnv.ts";

type Environment = Record<string, string | undefined>;

/** Set for a service whose secrets come by its standard input. */
export const HANDED_SECRETS_VARIABLE = "TARNWICK_SECRETS_BY_PIPE";

/** What a service may be started with, and how it gets the rest. */
export function splitEnvironment(env: Environment): { env: Environment; hand(input: Writable): void } {
  const entries = Object.entries(env);
  const secrets = Object.fromEntries(entries.filter(([name, value]) => isSecretVariable(name, value)));
  return {
    env: {
      ...Object.fromEntries(entries.filter(([name, value]) => !isSecretVariable(name, value))),
      [HANDED_SECRETS_VARIABLE]: "1",
    },
    hand(input) {
      // A service that can't start reads nothing.
      input.on("error", () => {});
      input.end(JSON.stringify(secrets));
    },
  };
}

/** Called once, before anything reads the environment. Nothing happens in a service that was started by hand. */
export async function takeSecrets(): Promise<void> {
  if (process.env[HANDED_SECRETS_VARIABLE] !== "1") return;
  delete process.env[HANDED_SECRETS_VARIABLE];
  Object.assign(process.env, await json(process.stdin));
}
