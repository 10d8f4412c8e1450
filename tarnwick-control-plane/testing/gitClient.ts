/** The real git client with a home of its own, as somebody at another computer has it. */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { TestAccount, TestControlPlane } from "./testControlPlane.ts";

export interface GitClient {
  folder: string;
  /** Answers what git printed; fails with it when git does. */
  git(place: string, ...args: string[]): Promise<string>;
  /** Commits the files on the branch, which is made when it is new, and pushes it. Answers the commit. */
  push(place: string, branch: string, files: Record<string, string>, message?: string): Promise<string>;
  remove(): void;
}

/**
 * Puts the account's token into the address as the password, so git can sign in without asking.
 * Another `tenant` may be given to reach for a repository outside the account's own.
 */
export const httpAddress = (
  cloud: TestControlPlane,
  who: TestAccount,
  slug: string,
  tenant = who.account.tenantId,
) => `${cloud.url.replace("//", `//git:${who.apiToken}@`)}/v1/core/git/${tenant}/${slug}.git`;

export function createGitClient(environment: Record<string, string> = {}): GitClient {
  const folder = mkdtempSync(path.join(tmpdir(), "git-client-"));
  // Replaces the environment instead of extending it: with its own `HOME`, the client doesn't pick
  // up the personal git settings of whoever runs the tests. With prompts off, a refused sign-in
  // fails instead of waiting for input. `environment` comes last and so can override each of
  // these.
  const env = {
    PATH: process.env.PATH,
    HOME: folder,
    GIT_CONFIG_SYSTEM: process.env.GIT_CONFIG_SYSTEM,
    LANG: "C.UTF-8",
    GIT_TERMINAL_PROMPT: "0",
    GIT_AUTHOR_NAME: "Ada Byron",
    GIT_AUTHOR_EMAIL: "ada@example.com",
    GIT_COMMITTER_NAME: "Ada Byron",
    GIT_COMMITTER_EMAIL: "ada@example.com",
    ...environment,
  };
  const git: GitClient["git"] = (place, ...args) =>
    new Promise((resolve, reject) => {
      const cwd = path.join(folder, place);
      // Joins both streams, because git writes much of what it reports, such as reasons for a
      // failure, to standard error.
      execFile("git", args, { cwd, env, maxBuffer: 1e8 }, (error, output, messages) =>
        error ? reject(new Error(output + messages)) : resolve((output + messages).trim()),
      );
    });
  return {
    folder,
    git,
    async push(place, branch, files, message = "Change") {
      const records = path.join(folder, place, ".git");
      // Reading `HEAD` spares a git process when the branch is already checked out. Otherwise an
      // existing branch is tried first, and a new one starts from the current commit.
      if (readFileSync(path.join(records, "HEAD"), "utf8").trim() !== `ref: refs/heads/${branch}`)
        await git(place, "checkout", "-q", branch).catch(() => git(place, "checkout", "-q", "-b", branch));
      for (const [name, text] of Object.entries(files)) {
        const file = path.join(folder, place, name);
        mkdirSync(path.dirname(file), { recursive: true });
        writeFileSync(file, text);
      }
      await git(place, "add", "-A");
      // Git fails when there is nothing to commit, so pushing unchanged files rejects here.
      await git(place, "commit", "-qm", message);
      await git(place, "push", "-q", "origin", branch);
      return readFileSync(path.join(records, "refs/heads", branch), "utf8").trim();
    },
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  };
}
