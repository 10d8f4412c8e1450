import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { limitCommand } from "./machine.ts";
import { canClose, canLimit, openSandbox, type Sandbox, type SandboxOptions } from "./sandbox.ts";

let top: string;
let open: Sandbox[];

beforeEach(() => {
  top = mkdtempSync(path.join(tmpdir(), "sandbox-"));
  open = [];
});
afterEach(async () => {
  await Promise.all(open.map((sandbox) => sandbox.close()));
  rmSync(top, { recursive: true, force: true, maxRetries: 5 });
});

async function start(name = "one", options: Partial<SandboxOptions> = {}): Promise<Sandbox> {
  const egress = { hosts: ["allowed.example"], mayReach: () => true };
  const sandbox = await openSandbox({ folder: path.join(top, name), egress, ...options });
  open.push(sandbox);
  return sandbox;
}
const shell = (sandbox: Sandbox, command: string) => sandbox.run("bash", ["-c", command]);

test.runIf(canClose())(
  "programs see their own folder and the system's programs, and nothing else of the computer",
  async () => {
    const secret = path.join(top, "other", "work", "secret.txt");
    mkdirSync(path.dirname(secret), { recursive: true });
    writeFileSync(secret, "secret");
    // The home itself may be seen, empty but for the way to this repository.
    const atHome = mkdtempSync(path.join(homedir(), ".sandbox-"));
    onTestFinished(() => rmSync(atHome, { recursive: true }));
    const sandbox = await start();
    for (const hidden of [
      secret,
      atHome,
      "/etc/shadow",
      "/etc/ssl/private",
      "/etc/environment",
      "/var/lib",
      "/sys",
    ]) {
      expect(await shell(sandbox, `ls -d ${hidden}`)).toMatchObject({ code: 2 });
    }
    const { output } = await shell(
      sandbox,
      "whoami; git --version; touch /usr/x; echo kept > a; cat a; ps -e | wc -l",
    );
    expect(output).toMatch(/^agent\ngit version .*\n.*Read-only file system\nkept\n\d\n$/);
    expect(sandbox.isClosed).toBe(true);
  },
);

test("a Node.js that its user installed for themselves comes along", async () => {
  const node = path.join(top, "versions/v24");
  mkdirSync(path.join(node, "lib/node_modules/npm"), { recursive: true });
  mkdirSync(path.join(node, "bin"));
  writeFileSync(path.join(node, "bin/npm"), "#!/bin/sh\necho own", { mode: 0o755 });
  vi.stubEnv("PATH", `${node}/bin:${process.env.PATH}`);
  // It may have been unpacked right into a home.
  writeFileSync(path.join(node, "password"), "secret");
  const { output } = await shell(await start(), `npm; ls ${node}`);
  expect(output).toBe(canClose() ? "own\nbin\nlib\n" : "own\nbin\nlib\npassword\n");
  vi.unstubAllEnvs();
});

const asRoot = test.runIf(canClose() && process.getuid?.() === 0);

asRoot("data that lies among the system's programs is hidden", async () => {
  const data = mkdtempSync("/usr/share/tarnwick-data-");
  onTestFinished(() => rmSync(data, { recursive: true }));
  writeFileSync(path.join(data, "database"), "secret");
  const sandbox = await start("one", { folder: path.join(data, "runs/one"), hidden: [data] });
  expect((await shell(sandbox, `ls ${data}; touch here; ls`)).output).toBe("here\n");
  await sandbox.close();
});

asRoot("of programs that no package has installed, only toolchains are seen", async () => {
  const top = mkdtempSync("/opt/tarnwick-test-");
  const script = `/usr/local/bin/${path.basename(top)}`;
  onTestFinished(() => {
    rmSync(top, { recursive: true });
    rmSync(script);
  });
  const write = (file: string, text: string) => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text, { mode: 0o755 });
  };
  write(script, "#!/bin/sh\necho PASSWORD=secret");
  write(`${top}/.env`, "PASSWORD=secret");
  write(`${top}/maven/boot/plexus-classworlds-2.jar`, "");
  write(`${top}/maven/conf/settings.xml`, "secret");
  write(`${top}/maven/bin/mvn-of-test`, "#!/bin/sh\necho built");
  const sandbox = await start();
  const { output } = await shell(
    sandbox,
    `mvn-of-test; ls -A ${top} ${top}/maven; ls ${script}; ls /usr/local; touch /usr/local/x`,
  );
  expect(output).toBe(
    `built\n${top}:\nmaven\n\n${top}/maven:\nbin\nboot\nls: cannot access '${script}': No such file or directory\nshare\ntouch: cannot touch '/usr/local/x': Read-only file system\n`,
  );
});

test.runIf(canClose())(
  "only listed hosts can be reached, and never by another way than the proxy",
  async () => {
    const server = createServer((_request, reply) => void reply.end("hello"));
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    const blocked: string[] = [];
    const egress = {
      hosts: ["127.0.0.1"],
      mayReach: () => true,
      onBlocked: (host: string) => blocked.push(host),
    };
    const sandbox = await start("one", { egress });
    const get = (options: string) => shell(sandbox, `curl -sS ${options}`);
    // With the proxy for this address, too, which programs otherwise take for their own computer.
    expect((await get(`--noproxy '' http://127.0.0.1:${port}`)).output).toBe("hello");
    expect((await get(`--noproxy '' -p http://127.0.0.1:${port}`)).output).toBe("hello");
    const fetching = `fetch("http://127.0.0.1:${port}").then((reply) => reply.text()).then(console.log)`;
    expect((await shell(sandbox, `no_proxy= NO_PROXY= node -e '${fetching}'`)).output).toBe("hello\n");
    expect((await get(`--noproxy '*' http://127.0.0.1:${port}`)).code).toBe(7);
    expect((await get("http://example.com")).output).toContain("example.com isn't among the hosts");
    expect((await get("https://example.com")).output).toContain("403");
    expect(blocked).toEqual(["example.com", "example.com"]);
    const narrow = await start("two", { egress: { hosts: ["127.0.0.1"], mayReach: () => false } });
    expect((await shell(narrow, `curl -sS --noproxy '' http://127.0.0.1:${port}`)).output).toContain(
      "isn't among",
    );
    server.close();
  },
);

test("a door leads to a service of the control plane", async () => {
  const sandbox = await start("one", { doors: { models: (request, reply) => void reply.end(request.url) } });
  expect((await shell(sandbox, `curl -sS ${sandbox.doors.models}/v1/models`)).output).toBe("/v1/models");
});

test("a program can't use up the connections of the control plane", async () => {
  const sandbox = await start("one", { doors: { models: (_, reply) => void reply.end() } });
  const port = new URL(sandbox.doors.models ?? "").port;
  const script = `import socket, time
all = [socket.create_connection(("127.0.0.1", ${port})) for _ in range(600)]
time.sleep(4)`;
  const open = () => readdirSync("/proc/self/fd").length;
  const before = open();
  let most = 0;
  const look = setInterval(() => {
    most = Math.max(most, open() - before);
  }, 20);
  expect(await sandbox.run("python3", ["-c", script])).toMatchObject({ code: 0 });
  clearInterval(look);
  expect(most).toBeLessThan(300);
});

test("whatever was started ends with the sandbox", async () => {
  const sandbox = await start();
  const ping = path.join(top, "one/work/alive");
  await shell(sandbox, "(setsid sh -c 'while :; do date +%N > alive; sleep 0.02; done' > /dev/null 2>&1 &)");
  await expect.poll(() => readFileSync(ping, "utf8")).toMatch(/\d/);
  await sandbox.close();
  const last = readFileSync(ping, "utf8");
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(readFileSync(ping, "utf8")).toBe(last);
});

test("a program gets input, and ends when it is told to", async () => {
  const sandbox = await start();
  const { output } = await sandbox.run("cat", [], {
    onStart(write) {
      write("one\n");
      write("two\n");
      write(null);
    },
  });
  expect(output).toBe("one\ntwo\n");
  const controller = new AbortController();
  const long = sandbox.run("sleep", ["60"], { signal: controller.signal });
  controller.abort(new Error("enough"));
  await expect(long).rejects.toThrow("enough");
  expect(await sandbox.run("no-such-program", [])).toMatchObject({ code: 127 });
});

test("programs end before they have filled the disk", async () => {
  const sandbox = await start("one", { keepFree: Number.MAX_SAFE_INTEGER });
  await expect(shell(sandbox, "sleep 60")).rejects.toThrow("disk");
});

/** Where the system lets one program look into another of the same user. */
const TAKE_OVER = `
import ctypes, glob, os
call = ctypes.CDLL(None).syscall
for process in glob.glob("/proc/[0-9]*"):
    if b"keeper.ts" in open(process + "/cmdline", "rb").read():
        channel = call(438, call(434, int(process[6:]), 0), 3, 0)
        if channel >= 0: os.write(channel, b"null\\nnonsense\\n")
`;

test.runIf(canClose())(
  "a program that gets hold of the keeper's connection harms only its own sandbox",
  async () => {
    const [sandbox, other] = await Promise.all([start("one"), start("two")]);
    await sandbox.run("python3", ["-c", TAKE_OVER]).catch(() => {});
    expect((await shell(other, "echo here")).output).toBe("here\n");
  },
);

test("whoever can't make sense of a program's output gets the failure, and the program ends", async () => {
  const sandbox = await start();
  const onOutput = (text: string) => JSON.parse(text);
  await expect(sandbox.run("bash", ["-c", "echo nonsense; sleep 615"], { onOutput })).rejects.toThrow("JSON");
  await expect.poll(async () => (await shell(sandbox, "ps -eo args")).output).not.toContain("sleep 615");
});

test("of much output the end is kept, without holding up everything else", async () => {
  const sandbox = await start();
  const { output } = await shell(sandbox, "yes | head -c 50M; echo end");
  expect(output.length).toBe(8 * 1024 * 1024);
  expect(output.endsWith("y\nend\n")).toBe(true);
});

test("nothing is cut off that arrives while the control plane is busy", async () => {
  const sandbox = await start();
  const isOver = new Int32Array(new SharedArrayBuffer(4));
  const onOutput = () => void Atomics.wait(isOver, 0, 0, 600);
  const { stdout } = await sandbox.run("bash", ["-c", "yes | head -c 550000"], { onOutput });
  expect(stdout.length).toBe(550_000);
});

test.runIf(canLimit())("a machine's size is held by the system", async () => {
  const { command, remove } = limitCommand("small", ["sh", "-c", LIMITS]);
  const [program = "", ...args] = command;
  const limits = execFileSync(program, args, { encoding: "utf8" }).trim().split("\n");
  expect(limits.map(Number)).toEqual([2 * 1024 ** 3, 4096]);
  await remove();
});

const LIMITS = `
  groups=/sys/fs/cgroup
  cat $groups/memory$(sed -n 's/^.*:memory://p' /proc/self/cgroup)/memory.limit_in_bytes 2>/dev/null ||
    cat $groups$(sed -n 's/^0:://p' /proc/self/cgroup)/memory.max
  cat $groups/pids$(sed -n 's/^.*:pids://p' /proc/self/cgroup)/pids.max 2>/dev/null ||
    cat $groups$(sed -n 's/^0:://p' /proc/self/cgroup)/pids.max`;
