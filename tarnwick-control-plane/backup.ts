/** "./tarnwick server backup <file>": everything but telemetry, while the server runs. */
import { spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
} from "node:fs";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { messageOf } from "../src/lib/messageOf.ts";
import { readSettings } from "./settings.ts";
import { openReader } from "./shared/database.ts";

const DATABASE = "control-plane.sqlite";
const COPY = ".backup";
/**
 * The database is copied by SQLite itself. A lock that stood in a restored repository would keep everybody from
 * pushing, and its text for searches is made again.
 */
const LEFT_OUT =
  /^((control-plane|telemetry)\.sqlite.*|\.backup|repositories\/[^/]+\/(search-text|.*\.lock|gc\.pid))$/;

function backUp(target: string): string {
  const folder = readSettings(process.env).dataFolder ?? "";
  const database = path.join(folder, DATABASE);
  if (!target) throw new Error("Say where to: ./tarnwick server backup tarnwick-backup.tar.gz");
  if (!existsSync(database))
    throw new Error(`There is no server's data in ${folder}. Run this as the user who runs the server.`);
  // Whoever has the copy can open the stored keys.
  process.umask(0o077);
  const copy = path.join(folder, COPY);
  const unfinished = `${target}.unfinished`;
  rmSync(copy, { recursive: true, force: true });
  try {
    const inside = path.join(copy, "control-plane");
    mkdirSync(inside, { recursive: true });
    // First, so that all files that it knows of are there.
    openReader(database).all("VACUUM INTO ?", path.join(inside, DATABASE));
    endLease(path.join(inside, DATABASE));
    hold(folder, inside);
    const { status, error } = spawnSync("tar", ["-czf", unfinished, "-C", copy, "control-plane"], {
      stdio: ["ignore", "inherit", "inherit"],
    });
    // 1: an agent wrote to one of its files meanwhile.
    if (error || (status !== 0 && status !== 1)) throw error ?? new Error(`tar ended with ${status}.`);
    renameSync(unfinished, target);
  } finally {
    rmSync(copy, { recursive: true, force: true });
    rmSync(unfinished, { force: true });
  }
  return `${target} has everything but telemetry.`;
}

/** The server works with its own data, not with the copy, which may be opened beside it at once. */
function endLease(database: string): void {
  const copied = new DatabaseSync(database);
  copied.exec("DELETE FROM lease");
  copied.close();
}

/**
 * Gives all files a second name, which takes no room and only a moment: what is deleted or replaced while they are
 * packed is there nevertheless. What a repository's branches need was there before them, so it is held after them.
 */
function hold(top: string, to: string, place = ""): void {
  const folder = path.join(top, place);
  mkdirSync(path.join(to, place), { recursive: true });
  const isLast = (name: string) => Number(name === "objects");
  for (const name of readdirSync(folder).sort((a, b) => isLast(a) - isLast(b) || (a < b ? -1 : 1))) {
    const inside = path.join(place, name);
    if (LEFT_OUT.test(inside)) continue;
    try {
      if (lstatSync(path.join(top, inside)).isDirectory()) hold(top, to, inside);
      else holdFile(path.join(top, inside), path.join(to, inside));
    } catch (error) {
      if (codeOf(error) !== "ENOENT") throw error;
      // Git may have packed what was there in another way.
      if (!existsSync(folder)) return;
      hold(top, to, place);
      return;
    }
  }
}

function holdFile(file: string, held: string): void {
  try {
    linkSync(file, held);
  } catch (error) {
    if (codeOf(error) === "EEXIST") return;
    if (codeOf(error) === "ENOENT") throw error;
    // It lies on another disk.
    copyFileSync(file, held);
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

try {
  console.log(backUp(process.argv[2] ?? ""));
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
}
