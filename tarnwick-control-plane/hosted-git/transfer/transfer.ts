/** Clones, fetches and pushes: what git's client says is answered by git itself, whichever way it comes. */
import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { once } from "node:events";
import { HTTPException } from "hono/http-exception";
import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { roomIn } from "../../shared/disk.ts";
import { failure } from "../../shared/errors.ts";
import { watchRight } from "../../shared/watchRight.ts";
import { noteChanges } from "../contents.ts";
import { type Environment, git, startGit } from "../git.ts";
import { type Repository, requireAddressed } from "../repositories.ts";

export const TRANSFERS = ["upload-pack", "receive-pack"] as const;
/** Named from the server's side: "receive-pack" is a push. */
export type Transfer = (typeof TRANSFERS)[number];

/** `name` as in the address, with or without ".git". */
export function requireTransfer(
  db: Database,
  account: Account,
  [tenantId, name]: readonly [tenantId: string, name: string],
  transfer: Transfer,
): Repository {
  const repository = requireAddressed(db, account, tenantId, name.replace(/\.git$/, ""));
  if (transfer === "receive-pack" && repository.archived) {
    throw failure(403, "This repository is archived: it can be cloned, but takes no pushes.");
  }
  return repository;
}

interface TransferOptions {
  /** Options of git's program. */
  args?: readonly string[];
  /** Only what there is to transfer is asked for. */
  isLook?: boolean;
  /** Which protocol the client speaks, in its own words. */
  protocol?: string | undefined;
}

export interface RunningTransfer {
  child: ChildProcessWithoutNullStreams;
  /** The exit code, once everything that a push has changed is noted. Never fails. */
  ended: Promise<number>;
}

const SETTINGS = [
  // Commits of pull requests are kept there.
  "transfer.hideRefs=refs/pulls",
  "uploadpack.allowFilter=true",
].flatMap((setting) => ["-c", setting]);

let abilities: Promise<Buffer> | undefined;

/**
 * What each clone and fetch asks first in the protocol's second version. It names no branches, only what this git can
 * do, and so is the same for all repositories.
 */
export function readAbilities(folder: string): Promise<Buffer> {
  const ask = [...SETTINGS, "upload-pack", "--stateless-rpc", "--advertise-refs", "."];
  abilities ??= git(folder, ask, { environment: { GIT_PROTOCOL: "version=2" } }).then(({ bytes }) => bytes);
  abilities.catch(() => {
    abilities = undefined;
  });
  return abilities;
}

function isStillOpen(open: () => Repository): boolean {
  try {
    open();
    return true;
  } catch (error) {
    if (error instanceof HTTPException) return false;
    throw error;
  }
}

/** `open`: fails for whoever may not do this, or not any more: it is asked again as long as the transfer lasts. */
export function startTransfer(
  db: Database,
  folderOf: (id: string) => string,
  open: () => Repository,
  transfer: Transfer,
  { args = [], isLook = false, protocol }: TransferOptions = {},
): RunningTransfer {
  const repository = open();
  const folder = folderOf(repository.id);
  const environment: Environment = protocol ? { GIT_PROTOCOL: protocol } : {};
  const settings = [...SETTINGS, "-c", `receive.maxInputSize=${roomIn(folder)}`];
  const look = isLook ? ["--advertise-refs"] : [];
  const child = startGit(folder, [...settings, transfer, ...args, ...look, "."], environment);
  const right = watchRight(
    () => isStillOpen(open),
    () => {
      child.kill();
      // What it has started reads on otherwise.
      child.stdin.destroy();
    },
  );
  child.once("close", right.stop);
  const finish = async () => {
    const [code] = (await once(child, "close")) as [number | null];
    if (transfer === "receive-pack" && !isLook) await noteChanges(db, folder, repository);
    return code ?? 1;
  };
  const ended = finish().catch((error) => {
    console.error(`[control-plane] ${transfer} of ${repository.id}:`, error);
    return 1;
  });
  return { child, ended };
}
