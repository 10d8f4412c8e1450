/** What a closed sandbox sees of the computer, as arguments of bubblewrap. */
import { execFileSync } from "node:child_process";
import { existsSync, lstatSync, mkdirSync, readlinkSync, realpathSync, writeFileSync } from "node:fs";
import { getCompileCacheDir } from "node:module";
import { homedir } from "node:os";
import path from "node:path";

const ROOT = path.resolve(import.meta.dirname, "../..");

/** Where the programs inside find what is theirs. */
export const INSIDE = { home: "/home/agent", work: "/workspace", tmp: "/tmp", doors: "/run/doors" };
const USER = "1000";
const COMPILED = "/run/compiled";

/** Below the sandbox's folder; nothing else can be written. */
export const OWN_FOLDERS = ["home", "work", "tmp"] as const;

/** What packages install, and whom the programs may trust. */
const SYSTEM = [
  ..."bin sbin lib lib32 lib64 libx32 libexec include share games".split(" ").map((name) => `/usr/${name}`),
  "/nix/store",
  "/usr/local/share/ca-certificates",
];
const LINKED_SYSTEM = ["/bin", "/sbin", "/lib", "/lib32", "/lib64", "/libx32"];
/** Nothing that may hold a password or name the computer's users. */
const SYSTEM_SETTINGS = [
  "alternatives ca-certificates ca-certificates.conf chromium chromium.d crypto-policies debian_version fonts",
  "java-11-openjdk java-17-openjdk java-21-openjdk ld.so.cache ld.so.conf ld.so.conf.d localtime magic",
  "maven/logging maven/m2.conf mime.types nsswitch.conf os-release perl protocols python3 services terminfo timezone xml",
  // Beside these lie private keys.
  "pki/ca-trust pki/java pki/tls/cert.pem pki/tls/certs pki/tls/openssl.cnf ssl/certs ssl/openssl.cnf",
].flatMap((names) => names.split(" "));
/** Parts of this repository that run inside. */
const OWN_PROGRAMS = ["node_modules", "package.json", "system", "src/lib", "tarnwick-orchestrator"];

/**
 * For our own programs inside: compiling is half of each start of Node.js, so they read what was compiled before. Nothing
 * can be added there, which others' sandboxes would run.
 */
export const compiledVariables = (): Record<string, string> =>
  getCompileCacheDir() ? { NODE_COMPILE_CACHE: COMPILED } : {};

/** Node.js has a folder for each version, whose name ends with the user's number. */
function compiledCode(): string[] {
  const folder = getCompileCacheDir();
  if (!folder || !existsSync(folder)) return [];
  return ["--ro-bind", folder, path.join(COMPILED, path.basename(folder).replace(/\d+$/, USER))];
}

export interface Walls {
  folder: string;
  /** With the sockets of the doors. */
  doors: string;
  /** Seen under their own names. */
  readable: readonly string[];
  /** Never seen, wherever they are. */
  hidden: readonly string[];
  /** Files and folders of toolchains that no package has installed. */
  toolParts: readonly string[];
  /** Loaded by the keeper. */
  library: string | undefined;
}

const seen = (place: string) => ["--ro-bind", place, place];
/** Bound, a link would become a copy of what it leads to, which finds nothing beside it. */
const seenAsItIs = (place: string) =>
  lstatSync(place).isSymbolicLink() ? ["--symlink", readlinkSync(place), place] : seen(place);

export function wallArguments({ folder, doors, readable, hidden, toolParts, library }: Walls): string[] {
  const etc = path.join(folder, "etc");
  writeSystemFiles(etc);
  const ownPrograms = [
    ...OWN_PROGRAMS.map((name) => path.join(ROOT, name)),
    import.meta.dirname,
    realpathSync(process.execPath),
  ];
  return [
    "--unshare-user --unshare-pid --unshare-net --unshare-ipc --unshare-uts --unshare-cgroup-try",
    `--uid ${USER} --gid ${USER} --hostname sandbox --die-with-parent --new-session --proc /proc --dev /dev`,
    "--tmpfs /run --tmpfs /usr --dir /var/tmp",
  ]
    .flatMap((words) => words.split(" "))
    .concat(
      SYSTEM.filter((place) => existsSync(place)).flatMap(seenAsItIs),
      // On some servers, homes and data lie among the programs.
      [homedir(), ...hidden]
        .filter((place) => SYSTEM.some((top) => place.startsWith(`${top}/`)) && existsSync(place))
        .flatMap((place) => ["--tmpfs", place]),
      LINKED_SYSTEM.filter((place) => existsSync(place)).flatMap(seenAsItIs),
      SYSTEM_SETTINGS.map((name) => `/etc/${name}`).flatMap((place) => ["--ro-bind-try", place, place]),
      ["passwd", "group", "hosts"].flatMap((name) => ["--ro-bind", path.join(etc, name), `/etc/${name}`]),
      OWN_FOLDERS.flatMap((name) => ["--bind", path.join(folder, name), INSIDE[name]]),
      ["--ro-bind", doors, INSIDE.doors],
      compiledCode(),
      // Not in bubblewrap's own environment, which doesn't bear every one.
      library ? [...seen(library), "--setenv", "LD_PRELOAD", library] : [],
      // Last: they may lie below one of the others.
      toolParts.flatMap(seenAsItIs),
      [...ownPrograms, ...readable].flatMap(seen),
      ["--remount-ro", "/usr", "--chdir", INSIDE.work],
    );
}

function writeSystemFiles(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const write = (name: string, text: string) => writeFileSync(path.join(folder, name), text);
  write(
    "passwd",
    `agent:x:${USER}:${USER}:Agent:${INSIDE.home}:/bin/bash\nnobody:x:65534:65534::/:/bin/false\n`,
  );
  write("group", `agent:x:${USER}:\nnogroup:x:65534:\n`);
  write("hosts", "127.0.0.1 localhost sandbox\n::1 localhost\n");
}

let known: boolean | undefined;

/** Whether this computer can hold the limits: bubblewrap is installed, and the system lets it do its work. */
export function canClose(): boolean {
  known ??= tryWalls();
  return known;
}

/** Whether bubblewrap is installed, however far the system lets it. */
export const hasWalls = (): boolean =>
  (process.env.PATH ?? "").split(path.delimiter).some((folder) => existsSync(path.join(folder, "bwrap")));

function tryWalls(): boolean {
  try {
    const test = "--unshare-all --uid 1000 --gid 1000 --proc /proc --dev /dev --ro-bind / / true".split(" ");
    execFileSync("bwrap", test, { stdio: "ignore", timeout: 10_000 });
    return true;
  } catch {
    return false;
  }
}
