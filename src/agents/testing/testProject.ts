/** For a file of tests around a project: real files and commands, the shell, and a model that says what it is told. */
import path from "node:path";
import { afterAll, beforeAll, beforeEach } from "vitest";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import { startTestGateway, type TestGateway } from "./gateway.ts";
import { installTestShell, type TestShell } from "./testShell.ts";

export interface TestProject {
  workspace: TestWorkspace;
  shell: TestShell;
  gateway: TestGateway;
  /** The open folder: a new one for each test. */
  root: string;
}

/** Holds its members from the first `beforeEach` on. */
export function testProject(files: Record<string, string>): TestProject {
  const project = {} as TestProject;
  let count = 0;
  beforeAll(async () => {
    project.workspace = await startTestWorkspace();
    project.shell = installTestShell(path.join(project.workspace.folder, "shell"));
    project.gateway = await startTestGateway();
  });
  afterAll(async () => {
    project.shell.remove();
    await project.gateway.close();
    await project.workspace.close();
  });
  beforeEach(() => {
    Object.assign(project.gateway, { answers: [], asked: [] });
    project.root = path.join(project.workspace.folder, `project${++count}`);
    writeFiles(project.root, files);
    setWorkspaceRoot(project.root);
  });
  return project;
}
