import { afterAll } from "vitest";
import { startTestWorkspace, type TestWorkspace } from "./localService.ts";

/** For a whole test file: the local service with an open folder of its own. Ends with the file. */
export async function openTestWorkspace(): Promise<TestWorkspace> {
  const workspace = await startTestWorkspace();
  afterAll(() => workspace.close());
  return workspace;
}
