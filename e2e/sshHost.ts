/** Another computer to connect to: a real sshd with keys, a port and a home folder of its own. */
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import net from "node:net";
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { freePort } from "../system/testing/freePort.ts";

const SSHD = "/usr/sbin/sshd";

function childrenOf(pid: number): number[] {
  const { stdout } = spawnSync("pgrep", ["-P", String(pid)], { encoding: "utf8" });
  return stdout.split("\n").filter(Boolean).map(Number);
}

export interface SshHost {
  /** What a user types into the dialog. */
  address: string;
  home: string;
  /** Where this computer sees the host's own disk. */
  disk: string;
  /** For the application's environment: its ssh knows the test's key only. */
  path: string;
  /** Cuts every connection and refuses new ones; what runs there goes on. */
  disappear(): void;
  comeBack(): Promise<void>;
  remove(): void;
}

/** Of each computer that has connected to the host, by its id. */
export function servicesOn({ home }: Pick<SshHost, "home">): { id: string; pid: number }[] {
  const folder = path.join(home, ".tarnwick-server/computers");
  return (existsSync(folder) ? readdirSync(folder) : []).flatMap((id) => {
    const record = path.join(folder, id, "server.json");
    return existsSync(record)
      ? [{ id, ...(JSON.parse(readFileSync(record, "utf8")) as { pid: number }) }]
      : [];
  });
}

/** `disk`: a folder of this computer behind whose path the host has a disk of its own. That takes root's rights. */
export async function startSshHost({ disk }: { disk?: string } = {}): Promise<SshHost> {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-ssh-"));
  const place = (name: string) => path.join(folder, name);
  const home = place("home");
  for (const name of ["home", "bin", "disk"]) mkdirSync(place(name));
  for (const name of ["host", "user"])
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", place(name)]);
  const port = await freePort();
  writeFileSync(
    place("sshd_config"),
    `ListenAddress 127.0.0.1:${port}
HostKey ${place("host")}
AuthorizedKeysFile ${place("user.pub")}
PidFile none
StrictModes no
UsePAM no
PasswordAuthentication no
SetEnv HOME=${home}
`,
  );
  writeFileSync(
    place("bin/ssh"),
    `#!/bin/sh\nexec /usr/bin/ssh -F none -i ${place("user")} -o UserKnownHostsFile=${place("known")} "$@"\n`,
  );
  chmodSync(place("bin/ssh"), 0o755);
  if (userInfo().uid === 0 && !existsSync("/run/sshd")) mkdirSync("/run/sshd", { mode: 0o755 });

  let server: ChildProcess | null = null;
  const disappear = () => {
    const { pid } = server ?? {};
    // Each connection is a group of its own, which would outlive the listener.
    for (const connection of pid ? childrenOf(pid) : []) process.kill(connection, "SIGKILL");
    if (pid) process.kill(-pid, "SIGKILL");
    server = null;
  };
  const comeBack = async () => {
    const sshd = [SSHD, "-D", "-e", "-f", place("sshd_config")];
    const withDisk = ["unshare", "-m", "sh", "-c", 'mount --bind "$0" "$1" && shift && exec "$@"'];
    const [program = "", ...args] = disk ? [...withDisk, place("disk"), disk, ...sshd] : sshd;
    server = spawn(program, args, { detached: true, stdio: "ignore" });
    for (let tries = 0; tries < 100; tries++, await delay(50)) {
      const socket = net.connect(port, "127.0.0.1");
      const isUp = await new Promise((resolve) => {
        socket.once("connect", () => resolve(true)).once("error", () => resolve(false));
      });
      socket.destroy();
      if (isUp) return;
    }
    throw new Error("sshd doesn't answer.");
  };
  await comeBack();
  return {
    address: `${userInfo().username}@127.0.0.1:${port}`,
    home,
    disk: place("disk"),
    path: `${place("bin")}:${process.env.PATH}`,
    disappear,
    comeBack,
    remove() {
      disappear();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    },
  };
}
