/*
 * Checks the real keychain path by running small scripts in shells with an almost empty
 * environment. One test starts a private message bus and keyring, encrypts in one process and
 * decrypts in another; the other runs without either.
 */
import { execFileSync } from "node:child_process";
import path from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "./testing/tempFolder.ts";

const isLinux = process.platform === "linux";

/** Runs code with `storage` in a process of its own, because the keychain's address is fixed at the start. */
function withStorage(code: string): string {
  // The code stands between single quotes of the shell, so it must contain none itself.
  const module = path.join(import.meta.dirname, "safeStorage.ts");
  return `${process.execPath} --input-type=module -e '
    import { createSafeStorage } from "${module}";
    const storage = createSafeStorage("tarnwick-test");
    ${code}'`;
}

const run = (script: string, env: NodeJS.ProcessEnv = {}) =>
  execFileSync("/bin/sh", ["-ec", script], {
    encoding: "utf8",
    stdio: "pipe",
    env: { PATH: process.env.PATH, ...env },
  }).trim();

it.runIf(isLinux)("encrypts with a key from the system's keychain that outlives the program", () => {
  const home = tempFolder();
  // The exported variable carries the result to the second process. Flipping one bit of the last
  // byte must make the authentication tag fail.
  const script = `
    printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    encrypted=$(${withStorage('console.log(Buffer.from(await storage.encrypt("größe")).toString("base64"))')})
    export encrypted
    ${withStorage(`
      const data = Buffer.from(process.env.encrypted, "base64");
      console.log(data.includes("größe"), await storage.decrypt(data));
      data[data.length - 1] ^= 1;
      try { await storage.decrypt(data) } catch { console.log("refused") }`)}
  `;
  // The outer shell expands `$script` from the environment, which spares another level of quoting.
  const output = run(`exec dbus-run-session -- /bin/sh -ec "$script"`, { HOME: home, script });
  expect(output.split("\n")).toEqual(["false größe", "refused"]);
});

it.runIf(isLinux)("can't encrypt where there is no keychain", () => {
  const code = `
    try { await storage.encrypt("x") } catch (error) { console.log(error.isLocked, error.message) }`;
  expect(run(withStorage(code))).toBe("false This computer has no keychain that can be used.");
});
