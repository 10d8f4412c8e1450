/** The first start with the real npm, in a small clone and with a registry of its own. */
import { execFile } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createSecureServer } from "node:https";
import path from "node:path";
import { promisify } from "node:util";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { listen } from "../system/testing/listen.ts";
import { createCertificate } from "../system/testing/mailServers.ts";
import { tempFolder } from "../system/testing/tempFolder.ts";

/**
 * Rejects when a program ends with an error, and the error then carries what it wrote. setUp
 * relies on this to answer stderr in both cases.
 */
const run = promisify(execFile);
const writeJson = (file: string, value: unknown) => writeFileSync(file, JSON.stringify(value));

let clone: string;
/**
 * The tests change this object in place, and npm and setUp read it at each call, so a change holds
 * for all later commands of the test.
 */
let env: NodeJS.ProcessEnv;
beforeEach(() => {
  clone = tempFolder();
  for (const script of ["setup.sh", "demandWritable.sh", "missingPrograms.sh"])
    cpSync(path.join(import.meta.dirname, script), path.join(clone, "scripts", script));
  writeJson(path.join(clone, "package.json"), { name: "clone", version: "1.0.0" });
  // Keeps the user's own npm settings and cache out of the test, and the test out of theirs.
  env = { ...process.env, HOME: clone, npm_config_cache: path.join(clone, "cache") };
});

const npm = (folder: string, ...args: string[]) => run("npm", args, { cwd: folder, env });
/** Answers what the user reads. */
const setUp = () =>
  run("scripts/setup.sh", ["--server"], { cwd: clone, env }).then(
    ({ stderr }) => stderr,
    (error: { stderr: string }) => error.stderr,
  );

it("installs once for two starts, whatever npm is told to leave out, from a registry that answers no questions", async () => {
  const library = path.join(clone, "library");
  mkdirSync(library);
  // The package holds no bin/node until its preinstall script has linked one. A node that runs
  // later thus proves that the script was run.
  writeJson(path.join(library, "package.json"), {
    name: "node",
    version: "1.0.0",
    bin: "bin/node",
    scripts: { preinstall: 'mkdir -p bin && ln -s "$(command -v node)" bin/node' },
  });
  await npm(library, "pack");
  const registry = await listen(
    createServer((request, response) => {
      if (request.url === "/node.tgz") response.end(readFileSync(path.join(library, "node-1.0.0.tgz")));
      else response.writeHead(403).end("{}");
    }),
  );
  onTestFinished(registry.close);
  env.npm_config_registry = registry.url;
  // Each of these would spoil the installation: the first skips the preinstall script, the second
  // leaves out development dependencies, and the library is saved as one below.
  Object.assign(env, { npm_config_ignore_scripts: "true", NODE_ENV: "production" });
  await npm(clone, "install", "--package-lock-only", "--save-dev", `${registry.url}/node.tgz`);
  // npm has just put the library into its cache. Without it, setup has to fetch the archive from
  // the registry.
  await npm(clone, "cache", "clean", "--force");

  // Both starts run at the same time, and only one of them may say that it installs.
  const said = (await Promise.all([setUp(), setUp()])).join("");
  expect(said.match(/Installing libraries/g)).toHaveLength(1);
  expect((await run(path.join(clone, "node_modules/.bin/node"), ["-p", "1 + 1"])).stdout).toBe("2\n");

  // As for a service, or with sudo, when the user's Node.js lies in their home.
  const tools = path.join(clone, "tools");
  mkdirSync(tools);
  const found = await run("which", ["bash", "cat", "cksum", "dirname", "git"]);
  for (const tool of found.stdout.trim().split("\n"))
    symlinkSync(tool, path.join(tools, path.basename(tool)));
  // From here on neither npm nor node is found. Setup must see that the libraries are there
  // already, and has nothing to say.
  env.PATH = tools;
  expect(await setUp()).toBe("");
});

it("says why the registry can't be reached", async () => {
  const registry = await listen(createSecureServer(createCertificate(clone)));
  onTestFinished(registry.close);
  // The address comes as http although the server speaks https.
  env.npm_config_registry = registry.url.replace("http", "https");
  const missing = { version: "1.0.0", resolved: `${env.npm_config_registry}/missing.tgz` };
  const dependencies = { missing: "1.0.0" };
  writeJson(path.join(clone, "package.json"), { name: "clone", version: "1.0.0", dependencies });
  // Written by hand, since npm couldn't ask this registry about the package. The root entry
  // repeats the dependencies of package.json, so that the two files agree.
  writeJson(path.join(clone, "package-lock.json"), {
    name: "clone",
    version: "1.0.0",
    lockfileVersion: 3,
    packages: { "": { name: "clone", version: "1.0.0", dependencies }, "node_modules/missing": missing },
  });
  // The s flag lets the pattern run across lines, from the reason to the advice.
  expect(await setUp()).toMatch(
    /can't be reached from here: self-signed certificate.*npm config set cafile/s,
  );
});

it("takes no libraries whose files couldn't all be written", async () => {
  const library = path.join(clone, "package");
  mkdirSync(library);
  writeJson(path.join(library, "package.json"), { name: "torn", version: "1.0.0" });
  writeFileSync(path.join(library, "part"), "text");
  // Stands for a full disk: no file may have a name as long as this.
  const rename = `--transform=s/part/${"long".repeat(80)}/`;
  await run("tar", ["czf", "torn.tgz", rename, "package"], { cwd: clone });
  await npm(clone, "install", "--package-lock-only", "./torn.tgz");
  // Without the s flag a dot stops at the end of a line, so the explanation must stand on the line
  // right after npm's error.
  expect(await setUp()).toMatch(/TAR_ENTRY_ERROR.*\n.*could not be installed.*free space/);
  expect(existsSync(path.join(clone, "node_modules"))).toBe(false);
});

it("starts with the user's own PATH, which terminals and agents get from it", async () => {
  cpSync(path.join(import.meta.dirname, "../tarnwick"), path.join(clone, "tarnwick"));
  mkdirSync(path.join(clone, "node_modules/.bin"), { recursive: true });
  const program = (file: string, text: string) =>
    writeFileSync(path.join(clone, file), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  // Setup and build do nothing here, and the node in place of the real one prints the PATH it was
  // given. Only the start script itself is real.
  program("scripts/setup.sh", "exit");
  program("scripts/build.sh", "exit");
  program("node_modules/.bin/node", 'echo "$PATH"');
  // Once without arguments and once as a server. The whole PATH is compared, so even one folder
  // put in front would fail.
  for (const way of [[], ["server"]])
    expect((await run(path.join(clone, "tarnwick"), way, { env })).stdout).toBe(`${env.PATH}\n`);
});
