/** A keychain of the test's own, as the application finds on a desktop: a session bus with an unlocked store. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";

export interface Keychain {
  /** For the application's environment. */
  env: Record<string, string>;
  stop(): Promise<void>;
}

export async function startKeychain(): Promise<Keychain> {
  const home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-keychain-"));
  const env = { ...process.env, HOME: home, XDG_DATA_HOME: "", XDG_RUNTIME_DIR: home };
  const bus = spawn(
    "dbus-daemon",
    ["--session", "--nofork", "--print-address", `--address=unix:dir=${home}`],
    {
      env,
      stdio: ["ignore", "pipe", "ignore"],
    },
  );
  const address = String((await once(bus.stdout, "data"))[0]).trim();
  // Goes into the background once it is ready, and ends with the bus.
  const store = spawn("gnome-keyring-daemon", ["--unlock", "--components=secrets"], {
    env: { ...env, DBUS_SESSION_BUS_ADDRESS: address },
    stdio: ["pipe", "ignore", "ignore"],
  });
  store.stdin.end("password");
  await once(store, "exit");
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: address },
    async stop() {
      const ended = once(bus, "exit");
      bus.kill();
      await ended;
      await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    },
  };
}
