/** The local service's workspace side for tests of what stands on it: real shells, git and files. */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { KEEP_ALIVE_MS } from "../../../system/keepAlive.ts";
import { ChangeRecorder } from "../../../tarnwick-orchestrator/changes/changeRecorder.ts";
import { KeptFiles } from "../../../tarnwick-orchestrator/changes/keptFiles.ts";
import { CodeIndexes } from "../../../tarnwick-orchestrator/codeIndex/codeIndexes.ts";
import { changeRoutes } from "../../../tarnwick-orchestrator/http/changeRoutes.ts";
import { codeIndexRoutes } from "../../../tarnwick-orchestrator/http/codeIndexRoutes.ts";
import { workspaceRoutes } from "../../../tarnwick-orchestrator/http/workspaceRoutes.ts";
import { RequestError } from "../../../tarnwick-orchestrator/requestError.ts";
import { ProjectPrograms } from "../../../tarnwick-orchestrator/workspace/projectPrograms.ts";
import { WorkspaceRoots } from "../../../tarnwick-orchestrator/workspace/roots.ts";
import { setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { askForTrustBy, trustRoot } from "../workspace/folderTrust.ts";

export interface TestWorkspace {
  /** An open folder of its own; everything in it goes away at the end. */
  folder: string;
  url: string;
  close(): Promise<void>;
}

/** The user trusts what they work in as soon as they are asked. */
export const trustWhenAsked = () =>
  askForTrustBy(async (folder) => {
    trustRoot(folder);
    return true;
  });

/** Until the test ends they say no, and the answered list names what they were asked about. */
export function refuseTrust(): string[] {
  const asked: string[] = [];
  askForTrustBy(async (folder) => asked.push(path.basename(folder)) < 0);
  onTestFinished(trustWhenAsked);
  return asked;
}

/** Starts the service on a free port, with one open folder, and points the client at it. The cloud has its code index. */
export async function startTestWorkspace(cloud = { url: "", token: "" }): Promise<TestWorkspace> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), "tarnwick-workspace-")));
  const home = path.join(folder, "home");
  mkdirSync(home);
  // The developer's own git settings must not decide what a test finds.
  const usersHome = homedir();
  process.env.HOME = home;
  writeFileSync(
    path.join(home, ".gitconfig"),
    '[user]\nname = Ada\nemail = ada@example.org\n[init]\ndefaultBranch = main\n[protocol "file"]\nallow = always\n',
  );
  const app = new Hono();
  const roots = await WorkspaceRoots.load(folder, path.join(home, "roots.json"));
  const indexes = new CodeIndexes(cloud);
  const kept = new KeptFiles(path.join(home, "kept-files"));
  const changes = new ChangeRecorder(kept, path.join(home, "indexes"));
  const programs = new ProjectPrograms(path.join(home, "project-programs"));
  app.route("/v1/workspace", workspaceRoutes(roots, changes, programs));
  app.route("/v1/changes", changeRoutes(kept, roots));
  app.route("/v1/code-index", codeIndexRoutes(indexes, roots));
  app.onError((error, context) =>
    context.text(error.message, error instanceof RequestError ? (error.status as 400) : 500),
  );
  const server = await new Promise<ReturnType<typeof serve>>((resolve) => {
    const started = serve(
      {
        fetch: app.fetch,
        hostname: "127.0.0.1",
        port: 0,
        websocket: { server: new WebSocketServer({ noServer: true }) },
      },
      () => resolve(started),
    );
  });
  (server as Server).keepAliveTimeout = KEEP_ALIVE_MS;
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  setOrchestratorOverride(url);
  trustWhenAsked();
  // Node's own dispatches events of Node, which a simulated page's event targets refuse.
  Object.assign(globalThis, { WebSocket });
  return {
    folder,
    url,
    async close() {
      setOrchestratorOverride(null);
      indexes.stopAll();
      await new Promise((resolve) => {
        server.close(resolve);
        // A view may have left in the middle of a question.
        (server as Server).closeAllConnections();
      });
      process.env.HOME = usersHome;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Runs git in a folder, as a user would beside the application. */
export const git = (cwd: string, ...args: string[]): string =>
  execFileSync("git", args, { cwd, encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] });

export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}

/** A repository below the workspace folder, with the files committed. */
export function createRepository(
  workspace: TestWorkspace,
  name: string,
  files: Record<string, string | Uint8Array>,
): string {
  const root = path.join(workspace.folder, name);
  mkdirSync(root, { recursive: true });
  git(root, "init", "-q");
  writeFiles(root, files);
  git(root, "add", "-A");
  git(root, "commit", "-q", "--allow-empty", "-m", "first");
  return root;
}

/** As one that the user has worked in with agents. */
export function createTrustedRepository(...made: Parameters<typeof createRepository>): string {
  const root = createRepository(...made);
  trustRoot(root);
  return root;
}
