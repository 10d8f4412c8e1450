import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Services } from "../group.ts";
import type { Background } from "../shared/lease.ts";
import { git } from "./git.ts";
import type { SshDoor } from "./transfer/sshDoor.ts";

/** The folders of all hosted repositories, and their door for SSH. */
export interface HostedGit extends Background {
  folderOf(repositoryId: string): string;
  createFolder(repositoryId: string, defaultBranch: string): Promise<void>;
  removeFolder(repositoryId: string): Promise<void>;
  /** Null while repositories aren't reached over SSH. */
  readonly sshPort: number | null;
}

const DELETED = ".deleted";

export type GitServices = Pick<Services, "db" | "settings">;

export function createHostedGit(services: GitServices): HostedGit {
  const { dataFolder } = services.settings;
  const top = dataFolder
    ? path.join(dataFolder, "repositories")
    : mkdtempSync(path.join(tmpdir(), "tarnwick-git-"));
  mkdirSync(top, { recursive: true, mode: 0o700 });
  const folderOf = (id: string) => path.join(top, `${id}.git`);
  const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  let ssh: SshDoor | null = null;
  let opening = Promise.resolve();
  const openSsh = async () => {
    try {
      // Loading it takes a while, in which everybody else is waiting.
      const { openSshDoor } = await import("./transfer/sshDoor.ts");
      ssh = await openSshDoor(services, folderOf);
    } catch (error) {
      console.error(`[control-plane] repositories can't be reached over SSH: ${messageOf(error)}`);
    }
  };

  /** A large repository takes a while to delete: the control plane may have ended before. */
  const removeDeleted = async () => {
    const deleted = readdirSync(top).filter((name) => name.endsWith(DELETED));
    for (const name of deleted) await remove(path.join(top, name));
  };

  return {
    folderOf,
    async createFolder(id, defaultBranch) {
      const options = ["--quiet", "--bare", "--template=", `--initial-branch=${defaultBranch}`];
      // Branches in files of their own: searches read them there.
      await git(top, ["-c", "init.defaultRefFormat=files", "init", ...options, folderOf(id)]);
    },
    async removeFolder(id) {
      const folder = folderOf(id);
      if (!existsSync(folder)) return;
      renameSync(folder, folder + DELETED);
      await remove(folder + DELETED);
    },
    get sshPort() {
      return ssh?.port ?? null;
    },
    begin() {
      void removeDeleted();
      opening = openSsh();
    },
    async pause() {
      await opening;
      ssh?.close();
      ssh = null;
      if (!dataFolder) await remove(top);
    },
  };
}
