import { mkdirSync, mkdtempSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Services } from "../shared/group.ts";
import type { Background } from "../shared/lease.ts";
import { git } from "./git.ts";
import { createSshDoor } from "./transfer/sshDoor.ts";

/** The folders of all hosted repositories, and their door for SSH. */
export interface HostedGit extends Background {
  folderOf(repositoryId: string): string;
  createFolder(repositoryId: string, defaultBranch: string): Promise<void>;
  removeFolder(repositoryId: string): Promise<void>;
  /** Null while repositories aren't reached over SSH. */
  readonly sshPort: number | null;
}

export type GitServices = Pick<Services, "db" | "settings">;

export function createHostedGit(services: GitServices): HostedGit {
  const { db, settings } = services;
  const { dataFolder } = settings;
  const top = dataFolder
    ? path.join(dataFolder, "repositories")
    : mkdtempSync(path.join(tmpdir(), "tarnwick-git-"));
  mkdirSync(top, { recursive: true, mode: 0o700 });
  const folderOf = (id: string) => path.join(top, `${id}.git`);
  const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  const ssh = createSshDoor(services, folderOf);

  /** A large repository takes a while to delete: the control plane may have ended before. */
  const removeLeftovers = async () => {
    const known = new Set(
      db.all<{ id: string }>("SELECT id FROM git_repositories").map(({ id }) => folderOf(id)),
    );
    const left = readdirSync(top).map((name) => path.join(top, name));
    for (const folder of left) if (!known.has(folder)) await remove(folder);
  };

  return {
    folderOf,
    async createFolder(id, defaultBranch) {
      await git(top, ["init", "--quiet", "--bare", "--template=", folderOf(id)]);
      await git(folderOf(id), ["symbolic-ref", "HEAD", `refs/heads/${defaultBranch}`]);
    },
    removeFolder: (id) => remove(folderOf(id)),
    get sshPort() {
      return ssh.port;
    },
    begin() {
      void removeLeftovers();
      ssh.open();
    },
    async pause() {
      await ssh.close();
      if (!dataFolder) await remove(top);
    },
  };
}
