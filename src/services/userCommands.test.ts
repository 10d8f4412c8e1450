/*
 * Runs real shell commands through the service of a test workspace and checks what the command
 * list makes of them. Each test loads the modules afresh, so a second load in the same test stands
 * for a reloaded page that has to find the running command again by asking the service.
 */
import { expect, test, vi } from "vitest";
import { openTestWorkspace } from "./testing/workspace.ts";

const workspace = await openTestWorkspace();

/** As after a reload: the module knows nothing of what was started before. */
async function freshPage() {
  // Without this the import below would return the cached module, with its runs still in it.
  vi.resetModules();
  const { setOrchestratorOverride } = await import("./orchestrator/index.ts");
  setOrchestratorOverride(workspace.url);
  return import("./userCommands.ts");
}

test("a command outlives the page that started it, is read along and stopped", async () => {
  const before = await freshPage();
  const request = { cmd: "echo one; echo oops >&2; sleep 600", root: workspace.folder, cwd: "", source: "t" };
  const { id } = await before.runUserCommand(request);

  const { onCommandRunsChanged, getCommandRuns, ...now } = await freshPage();
  // Subscribing is what makes the module ask for earlier commands; the listener itself has nothing
  // to do.
  onCommandRunsChanged(() => {});
  await vi.waitFor(() => {
    const [run] = getCommandRuns();
    expect(run).toMatchObject({ id, source: "t", done: false });
    expect(run?.chunks.map(({ stream, text }) => [stream, text])).toEqual([
      ["stdout", "one\n"],
      ["stderr", "oops\n"],
    ]);
  });
  expect(now.countRunningCommands()).toBe(1);
  await now.stopUserCommand(id);
  await vi.waitFor(() => expect(getCommandRuns()[0]).toMatchObject({ done: true, stopped: true }));
  now.dismissUserCommand(id);
  expect(getCommandRuns()).toEqual([]);
});

test("its end comes with all that it wrote", async () => {
  const { runUserCommand } = await freshPage();
  const request = { cmd: "pwd; exit 3", root: workspace.folder, cwd: "", source: "t" };
  const { finished } = await runUserCommand(request);
  expect(await finished).toEqual({ code: 3, stdout: `${workspace.folder}\n`, stderr: "" });
});
