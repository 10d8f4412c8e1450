/** A repository from its first push to a merged pull request, with what the page gives to copy. */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createGitClient, type GitClient } from "../tarnwick-control-plane/testing/gitClient.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  answerPrompt,
  chooseFolder,
  fillIn,
  pressElement,
  pressNamed,
  runCommand,
  sayTo,
  signIn,
} from "./userSteps.ts";

let app: Tarnwick;
let client: GitClient;
// The tests below run in order against this one application, and later ones build on repositories,
// keys and clones that earlier ones leave behind. The client has to come first, because both
// prepare and PATH use its folder. That folder stands at the head of PATH so that the ssh script
// which prepare writes there is found before the system's own.
beforeAll(async () => {
  client = createGitClient();
  app = await startTarnwick({
    prepare,
    env: { PATH: `${client.folder}:${process.env.PATH}` },
  });
  await signIn(app);
  await runCommand(app.page, "open core");
});
/** ssh looks for keys and known hosts in the home of whoever runs the tests: this one is told otherwise. */
async function prepare(home: string): Promise<void> {
  const place = (name: string) => path.join(client.folder, name);
  // This writes the pair key and key.pub. The script below signs in with the first, and a later
  // test pastes the second into the page.
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", place("key")]);
  // With -F none no configuration file is read, and IdentitiesOnly keeps ssh from offering other
  // keys that an agent process may hold. The known hosts go to a file of their own, which a later
  // test reads.
  const options = `-F none -i ${place("key")} -o IdentitiesOnly=yes -o UserKnownHostsFile=${place("known_hosts")}`;
  // The program is called by its full path: a bare "ssh" would be looked up in PATH again and find
  // this very script.
  writeFileSync(place("ssh"), `#!/bin/sh\nexec /usr/bin/ssh ${options} "$@"\n`, { mode: 0o755 });
  // Git refuses to commit without a name and an address, so the application's home gets both.
  writeFileSync(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
}
afterAll(async () => {
  // Either may be undefined here if beforeAll failed on its way, hence the question marks.
  client?.remove();
  await app?.stop();
});

const press = (name: string) => pressNamed(app.page, name);
/**
 * The role is part of the selector, so that a button or heading with the same name isn't taken for
 * the field.
 */
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
const choose = (selector: string, text: string) => pressElement(app.page, `${selector} ::-p-text(${text})`);
/**
 * A string has to occur somewhere in the text of the page, a pattern has to match it. Polling
 * covers the time until the page has caught up.
 */
const shows = (text: string | RegExp, timeout = 60_000) =>
  expect.poll(() => app.page.$eval(".core", (page) => page.textContent), { timeout }).toMatch(text);

/** What a button copies; the browser of a test has no clipboard. */
async function copied(selector: string): Promise<string> {
  // The replacement runs inside the page and can't reach variables of the test. It leaves the text
  // in an attribute of the body, from where the second evaluate fetches it.
  await app.page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => {
      document.body.dataset.copied = text;
    };
  });
  await app.page.locator(selector).click();
  return app.page.evaluate(() => document.body.dataset.copied ?? "");
}

/** With the command of the page, as in a terminal. */
async function cloneByHand(folder: string): Promise<void> {
  const token = await copied(".core-link");
  const [command = "", ...args] = (await copied(".core-copy button")).split(" ");
  expect(command).toBe("git");
  const withToken = args.map((part) => part.replace("://", `://ada:${token}@`));
  await client.git("", ...withToken, folder);
}

it("takes a project, shows it, and tells of a conflict before it is merged", async () => {
  await press("New repository");
  await fill("Name", "payments-api");
  await press("Create repository");
  await shows("This repository is empty");

  await cloneByHand("work");
  await client.push("work", "main", { "src/total.js": "exports.total = 0;\n" });
  for (const branch of ["cents", "euros"]) {
    // Each branch has to start at main. If euros started at cents, it would contain that change
    // already and the two wouldn't conflict later.
    await client.git("work", "checkout", "-q", "main");
    await client.push("work", branch, { "src/total.js": `exports.total = "${branch}";\n` });
  }

  await press("All repositories");
  await choose(".core-row", "payments-api");
  await choose(".core-row", "src");
  await choose(".core-row", "total.js");
  await shows("exports.total = 0;");

  await choose(".suite-tabs", "pull requests");
  for (const branch of ["cents", "euros"]) {
    await press("New pull request");
    await fill("Title", `In ${branch}`);
    await pressElement(app.page, '.dd-trigger[aria-label^="From"]');
    await choose(".dd-item", branch);
    await press("Open pull request");
    await shows(`+exports.total = "${branch}";`);
    await press("All pull requests");
  }
  // A row that comes in above moves the others.
  await shows(/In euros.*In cents/s);
  // Both pull requests turn the same line, with 0 on main, into something else. Either could be
  // merged alone; merging this one is what makes the other conflict.
  await choose(".core-row", "In cents");
  await press("Merge pull request");
  // The id differs from run to run, so only its shape is checked.
  await shows(/merged as \w{7}/);
  await press("All pull requests");
  await choose(".core-row", "In euros");
  await shows("These branches conflict.");
  // No polling is needed, as the text about the conflict is on the page by now.
  expect(await app.page.$eval(".core .is-primary", (button) => (button as HTMLButtonElement).disabled)).toBe(
    true,
  );
});

/** On a busy computer. */
const WHOLE_RUN = 150_000;

it("hands a pull request to an agent, whose run shows among the cloud services", {
  timeout: 2 * WHOLE_RUN,
}, async () => {
  // This starts on the page of "In euros", where the test before ended. That pull request is still
  // open because of its conflict.
  await press("Add an instruction");
  await fill("Instruction", "create rates.txt with 2 for 1");
  await press("Ask an agent");
  await shows("It is reading the review and pushing to euros.");
  // The s flag lets the dots run across line breaks. The three parts must come in this order: the
  // end of the run, the line the agent added, and the conversation with one entry.
  await shows(/Agent finished.*\+2 for 1.*Conversation \(1\)/s, WHOLE_RUN);
  await press("All pull requests");
  await press("All repositories");
  await press("Cloud services");
  await shows(/Running now.*payments-api/s);
  await press("Logs");
  await shows(/tool_call: \w+ rates\.txt/);
});

it("finds the merged code, and deletes the repository once its address is typed", async () => {
  await press("All repositories");
  await press("Search code");
  // The merge put "cents" in the first line of total.js on main. Capitals in the query show that
  // case doesn't matter, and the single match is reported as total.js:1.
  await fill("Find in code", "CENTS");
  await press("Search");
  await shows(/1 match for “CENTS”.*total\.js:1/s);
  await press("Open payments-api");
  await choose(".suite-tabs", "settings");
  await fill("Address of the repository to delete", "payments-api");
  await press("Delete repository");
  // It was the only repository, so the list is empty afterwards, and the next test starts from
  // there.
  await shows("No repositories yet.");
});

it("is cloned, pushed to and pulled from by the application's own buttons", {
  timeout: 120_000,
}, async () => {
  await press("SSH keys");
  await press("Add key");
  await fill("Name", "Test");
  // The ssh script signs in with the private half of this key, so the clone over ssh further down
  // depends on this step.
  await fill("Public key", readFileSync(path.join(client.folder, "key.pub"), "utf8"));
  await pressElement(app.page, '.core form button[type="submit"]');
  await shows("never used");
  await press("All repositories");
  await press("New repository");
  await fill("Name", "ledger");
  await press("Create repository");
  await shows("This repository is empty");
  await cloneByHand("ledger");
  // A first commit has to be on main before the loop, since each round later goes back by one
  // commit and needs a parent to land on.
  await client.push("ledger", "main", { "readme.md": "Hello\n" });
  // The commands are read now, while the page of the repository is open. The first is used for
  // https and the second for ssh, in the order the page lists them.
  const commands = await app.page.$$eval(".core-copy code", (codes) => codes.map((code) => code.textContent));
  const scmShows = (text: string) =>
    expect.poll(() => app.page.$eval(".scm", (panel) => panel.textContent)).toContain(text);

  for (const way of ["https", "ssh"]) {
    const folder = path.join(app.home, way);
    const clone = path.join(folder, "ledger");
    mkdirSync(folder);
    await runCommand(app.page, "clone from github");
    await press("Or paste a clone URL");
    const command = commands[way === "ssh" ? 1 : 0] ?? "";
    await fillIn(app.page, ".modal input", command);
    await press("Clone");
    await chooseFolder(app.page, folder);
    // The folder is named after the way, so the second round can't pass on the folder that the
    // first one left open.
    await expect
      .poll(() => app.page.$eval(".aw-folder", (name) => name.getAttribute("data-tip")))
      .toContain(way);
    await runCommand(app.page, "source control");
    // The second clone already contains https.txt from the first round. A name for each way makes
    // sure there is something new to commit.
    writeFileSync(path.join(clone, `${way}.txt`), "1\n");
    await scmShows(`${way}.txt`);
    await fill("Commit message", `By ${way}`);
    await press("More commit actions");
    await choose('[role="menuitem"]', "Commit on main");
    await scmShows("Committed & pushed.");
    // The clone goes back to the commit before and loses the file, while the server keeps it. Only
    // a pull that works can bring it back, which also proves that the push arrived.
    execFileSync("git", ["-C", clone, "reset", "-q", "--hard", "HEAD~1"]);
    await press("More actions");
    await choose('[role="menuitem"]', "Pull");
    await expect.poll(() => existsSync(path.join(clone, `${way}.txt`))).toBe(true);
    expect(readFileSync(path.join(clone, ".git/config"), "utf8")).not.toMatch(/header|:[^/]+@/i);
  }
  // The host's key landed in the test's own file, so ssh did run through the script.
  expect(readFileSync(path.join(client.folder, "known_hosts"), "utf8")).toContain("ssh-ed25519");
});

it("opens a clone's pull request in Core", async () => {
  // This is the ssh clone of the test before, which is still the open folder.
  const clone = path.join(app.home, "ssh", "ledger");
  const git = (...args: string[]) =>
    execFileSync("git", ["-C", clone, ...args], {
      encoding: "utf8",
      env: { ...process.env, HOME: app.home },
    });
  await press("Create branch");
  await answerPrompt(app, "rates");
  // The application makes the branch some time after the prompt is answered, so git is asked until
  // it says so.
  await expect.poll(() => git("branch", "--show-current").trim()).toBe("rates");
  writeFileSync(path.join(clone, "rates.txt"), "2 for 1\n");
  await expect.poll(() => app.page.$eval(".scm", (panel) => panel.textContent)).toContain("rates.txt");
  await fill("Commit message", "Add rates");
  await press("More commit actions");
  await choose('[role="menuitem"]', "Commit & Create PR");
  await press("Push & Create");
  await shows(/Add rates.*rates → main.*\+2 for 1/s);
  // The way back is tried too: the panel links to the pull request that is now open.
  await runCommand(app.page, "source control");
  await pressElement(app.page, ".scm-pr");
  await shows(/rates → main/);
});

it("signs an agent's plain push in as well", async () => {
  const git = (way: string, ...args: string[]) =>
    execFileSync("git", ["-C", path.join(app.home, way, "ledger"), ...args], {
      encoding: "utf8",
      env: { ...process.env, HOME: app.home },
    }).trim();
  // The ssh clone now has the https address, so a push needs a sign-in over http that nobody
  // types. The branch rates is there from the test before.
  git("ssh", "remote", "set-url", "origin", git("https", "remote", "get-url", "origin"));
  await runCommand(app.page, "new agent");
  await sayTo(app.page, "run `git push origin rates:from-agent`");
  await press("Yes, trust folder");
  await press("Allow");
  // Git records origin/from-agent in the clone only after the server has taken the push. Until
  // then the list is empty; trim removes the indentation that git puts before a name.
  await expect
    .poll(() => git("ssh", "branch", "--remotes", "--list", "origin/from-agent"), { timeout: 30_000 })
    .toBe("origin/from-agent");
});
