/*
 * Sets up one control plane wired to a local GitHub, signs Ada up with a GitHub token, and hands
 * back helpers that launch runs, wait for them and read what they left. Runs are launched and read
 * over HTTP, while files are read straight from the repository's folder. One setup serves a whole
 * test file, so repositories and runs pile up across its tests.
 */
import { afterAll, expect } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { gitLine } from "../hosted-git/git.ts";
import { RUN } from "./cloudRuns.ts";
import { commitFiles } from "./commitFiles.ts";
import { startGithubServer } from "./githubServer.ts";
import { startTestControlPlane } from "./testControlPlane.ts";

/** For a whole test file: Ada, whose agents work in the cloud on what lies at GitHub. Ends with the file. */
export async function startGithubRuns() {
  // Starts first because its host and app key go into the control plane's settings.
  const github = await startGithubServer();
  const cloud = await startTestControlPlane({ github: github.settings });
  afterAll(async () => {
    // The control plane closes first, while the GitHub that it may still call is there.
    await cloud.close();
    await github.close();
  });
  const ada = await cloud.signUp("Ada");
  // The key is the token itself: whoever sends "ada" is this user.
  github.users.ada = { id: 1, login: "ada-gh" };
  await ada.request("/v1/github/account", { token: "ada" }, "PUT");
  const read = (id: string) => ada.json<CloudRunRecord>(`/v1/agent/sessions/${id}`);
  return {
    github,
    cloud,
    ada,
    read,
    /** With one file. Answers its folder. */
    async addProject(fullName: string): Promise<string> {
      const folder = await github.addRepository(fullName);
      await commitFiles(folder, "main", { "a.txt": "one\n" });
      return folder;
    },
    async launch(repo_url: string, environment_id?: string): Promise<string> {
      const request = { prompt: "create b.txt with one", repo_url, environment_id, subscribe: true };
      return (await ada.json<{ id: string }>("/v1/agent/sessions", request)).id;
    },
    /** Ended well, and told about so many things that came later. */
    async settled(id: string, followUps: number): Promise<CloudRunRecord> {
      // State and count are compared as one pair, so a run that has succeeded but still lacks a
      // follow-up keeps the poll going. A record without steps counts as zero.
      const look = async () => {
        const { state, steps = [] } = await read(id);
        return [state, steps.filter(({ step }) => step === "follow_up").length];
      };
      await expect.poll(look, RUN).toEqual(["succeeded", followUps]);
      return read(id);
    },
    later: () => cloud.services.clock.runDue(new Date(Date.now() + 120_000)),
    fileAt: (folder: string, { branch = "" }: CloudRunRecord, file: string) =>
      gitLine(folder, ["show", `refs/heads/${branch}:${file}`]),
  };
}
