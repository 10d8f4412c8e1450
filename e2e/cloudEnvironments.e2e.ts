/** An environment from its first field to a prepared machine, set up by the agent that tries the commands. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { canClose } from "../tarnwick-control-plane/sandbox/walls.ts";
import { createGitClient, type GitClient } from "../tarnwick-control-plane/testing/gitClient.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { comeBack, fillIn, pressNamed, runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
let client: GitClient;
beforeAll(async () => {
  app = await startTarnwick();
  client = createGitClient();
  await signIn(app);
});
afterAll(async () => {
  client?.remove();
  await app?.stop();
});

const press = (name: string) => pressNamed(app.page, name);
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
/** The user looks in now and then; the page itself asks each 15 seconds. */
async function lookIn(): Promise<string | null> {
  await comeBack(app.page);
  return app.page.$eval(".settings-content", (page) => page.textContent);
}
/**
 * Each try makes the page look again, twice a second, so a test needn't wait for the page's own 15
 * seconds.
 */
const shows = (text: string | RegExp) => expect.poll(lookIn, { interval: 500 }).toMatch(text);

it("is made, given a credential, set up by an agent and prepared", async () => {
  const project = client.folder;
  await client.git("", "init", "-q", "-b", "main", "origin");
  // The agent's proposal is expected to contain the build script, so its name is tied to the "npm
  // run build" below.
  const scripts = { build: "node -e 1", test: "node -e 1" };
  // The origin has a working tree with main checked out, and git refuses a push to such a branch
  // unless told otherwise.
  await client.git("origin", "config", "receive.denyCurrentBranch", "ignore");
  await client.git("", "clone", "-q", "origin", "work");
  await client.push("work", "main", { "package.json": JSON.stringify({ scripts }) });

  await runCommand(app.page, "cloud agent settings");
  await press("New environment");
  await fill("Name", "Web app");
  await fill("Clone URL of repository 1", `${project}/origin`);
  await press("Create");
  await shows("1 repositories · medium · 0 credentials · no test command");

  await press("Edit Web app");
  await fill("Name of the credential", "npm_token");
  await fillIn(app.page, 'input[placeholder="value"]', "npm_0123456789012345");
  await press("Add");
  // The name is shown in capitals, and of the value only the last four characters:
  // npm_0123456789012345 ends in 2345.
  await shows("NPM_TOKEN ••••2345");

  await press("Set up with agent");
  await shows("setup npm run build");
  await press("Apply proposal");
  // Applying the proposal makes a second version, and it is this one that is prepared next.
  await shows("Web app · v2");
  await press("Prepare environment");
  // What is right depends on the computer that runs the test: where the sandbox can close, an
  // image is made, and elsewhere the page has to say why not.
  await shows(canClose() ? /v2 image · succeeded/ : "Only a computer with bubblewrap can prepare");
});
