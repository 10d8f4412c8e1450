// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { cleanup, render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toasts } from "../../app/notices/notices.ts";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import { CloudAgentsPage } from "./CloudAgentsPage.tsx";

/**
 * Answers by method and path. A test adds or replaces entries before it opens the page.
 */
let replies: Record<string, unknown>;
/**
 * Holds the calls that change something, in order. Reads are left out, so a test can compare the
 * whole list without counting queries.
 */
let sent: { call: string; body: unknown }[];
beforeEach(() => {
  sent = [];
  replies = {
    "GET /v1/environments": [],
    "GET /v1/github": { configured: false, install_url: "", installations: [] },
    "GET /v1/github/account": { host: "github.com", login: null },
    "GET /v1/org/cloud-settings": { team_follow_ups: false, cloud_spend_limit_usd: null },
  };
  // Stands in for the service and always answers with status 200. It is set anew before each test,
  // which also replaces the stub that the first test puts in.
  vi.stubGlobal("fetch", async (url: string, { method = "GET", body }: RequestInit = {}) => {
    // Keeps only the path, so neither the host nor a query string matters when looking up a reply.
    const call = `${method} ${new URL(url).pathname}`;
    if (method !== "GET") sent.push({ call, body: body && JSON.parse(String(body)) });
    // A path without an entry answers a read with an empty list. A change gets its own body back,
    // or an empty object if it had none.
    const reply = replies[call] ?? (method === "GET" ? [] : JSON.parse(String(body ?? "{}")));
    return new Response(JSON.stringify(reply), { status: 200 });
  });
  // The page takes this entry as a signed-in user; the test without a sign-in clears it again.
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "ada@example.com", apiToken: "t" }));
});
afterEach(() => {
  cleanup();
  localStorage.clear();
});

/**
 * Each call gets a new query client, so no answer cached by one test is seen by another.
 */
const open = () => {
  render(
    <QueryClientProvider client={new QueryClient()}>
      <CloudAgentsPage />
    </QueryClientProvider>,
  );
  return userEvent.setup();
};
/**
 * A complete record with a few fields replaced. The replacement is shallow: passing a spec
 * replaces the whole spec.
 */
const environment = (fields: Partial<CloudEnvironment>): CloudEnvironment => ({
  id: "env_1",
  name: "Web app",
  description: "",
  version: 2,
  is_default: false,
  archived: false,
  secrets: [],
  spec: {
    repos: [{ url: "https://example.com/a.git", branch: "", path: "" }],
    setup_commands: [],
    env: { MODE: "test" },
    egress_allowlist: [],
  },
  ...fields,
});

test("without a sign-in nothing is asked", () => {
  localStorage.clear();
  const fetch = vi.fn();
  // A bare mock instead of the answering stub, so a single call of any method would show.
  vi.stubGlobal("fetch", fetch);
  open();
  expect(screen.getByText("Sign in to set up cloud runs.")).toBeTruthy();
  expect(fetch).not.toHaveBeenCalled();
});

test("a new environment needs a name and a repository, and is sent without blanks", async () => {
  const user = open();
  await user.click(await screen.findByRole("button", { name: "New environment" }));
  await user.type(screen.getByLabelText("Name"), " Web ");
  // The first try has a name but an empty repository row, which must be refused before anything is
  // sent.
  await user.click(screen.getByRole("button", { name: "Create" }));
  expect(screen.getByRole("alert").textContent).toBe(
    "An environment needs a name and at least one repository.",
  );
  expect(sent).toEqual([]);
  await user.type(screen.getByLabelText("Clone URL of repository 1"), "https://example.com/a.git");
  // Adds a second row and leaves it blank, to see that it is dropped from the request.
  await user.click(screen.getByRole("button", { name: "Add repository" }));
  // Spaces around a command and the empty line between the two must not arrive as part of the
  // commands.
  await user.type(screen.getByLabelText("Setup commands"), "  npm ci \n\nnpm run build");
  const hours = screen.getByLabelText<HTMLInputElement>("Refresh warm build every (hours)");
  await user.type(hours, "500");
  // The field limits what is typed: 500 is above its maximum and becomes 168.
  expect(hours.value).toBe("168");
  // Emptied again, so the request below has to carry null rather than the limit or 0.
  await user.clear(hours);
  await user.click(screen.getByRole("button", { name: "Create" }));
  expect(sent).toEqual([
    {
      call: "POST /v1/environments",
      body: {
        name: "Web",
        description: "",
        spec: {
          repos: [{ url: "https://example.com/a.git", branch: "", path: "" }],
          setup_commands: ["npm ci", "npm run build"],
          machine: "medium",
          env: {},
          egress_allowlist: [],
          rebuild_every_hours: null,
        },
      },
    },
  ]);
  // The list is back, which shows that the editor closed after creating.
  expect(await screen.findByRole("button", { name: "New environment" })).toBeTruthy();
});

test("an environment keeps what has no field, and takes over what the agent found", async () => {
  // The second record is archived and serves the check at the end that it is not shown.
  replies["GET /v1/environments"] = [
    environment({}),
    environment({ id: "old", name: "Old", archived: true }),
  ];
  // Has no test or start command, and names a secret that the environment lacks because its
  // secrets are empty. It is also unverified, which must not keep it from being applied.
  const proposal = { setup_commands: ["npm ci"], missing_secrets: ["NPM_TOKEN"], verified: false };
  replies["GET /v1/environments/env_1/setup-agent"] = { state: "finished", proposal };
  const user = open();
  await user.click(await screen.findByRole("button", { name: "Edit Web app" }));
  expect(await screen.findByText("Needs secrets you have not added: NPM_TOKEN.")).toBeTruthy();
  await user.click(screen.getByRole("button", { name: "Apply proposal" }));
  // Only the setup commands differ from the old spec. The environment variables and repositories
  // come through unchanged, and the spec from before goes along as read.
  expect(sent.at(-1)?.body).toEqual({
    spec: { ...environment({}).spec, setup_commands: ["npm ci"] },
    note: "applied the setup agent's proposal",
    read: { spec: environment({}).spec },
  });
  await user.click(screen.getByRole("button", { name: "Save new version" }));
  // MODE is in the spec but has no field in the editor, so saving must carry it over. The match is
  // partial and leaves the other fields of the body open.
  expect(sent.at(-1)?.body).toMatchObject({ name: "Web app", spec: { env: { MODE: "test" } } });
  // The note belongs to the applied proposal and must not stick to a later save.
  expect(sent.at(-1)?.body).not.toHaveProperty("note");
  expect(screen.queryByText("Old")).toBeNull();
});

test("an environment that was archived by a slip comes back, as the default that it was", async () => {
  replies["GET /v1/environments"] = [environment({ is_default: true })];
  const user = open();
  await user.click(await screen.findByRole("button", { name: "Archive Web app" }));
  // The notice comes only after the archiving and the refresh are done, so it has to be waited
  // for.
  await vi.waitFor(() => expect(toasts.get()).toHaveLength(1));
  // Runs the undo action straight from the store of notices.
  toasts.get()[0]?.action?.run();
  const path = "/v1/environments/env_1";
  // The order counts: the default mark can be set only on an environment that has been restored.
  // The first two calls have no body, and toEqual treats an undefined one as absent.
  await vi.waitFor(() =>
    expect(sent).toEqual([
      { call: `DELETE ${path}` },
      { call: `POST ${path}/restore` },
      { call: `PATCH ${path}`, body: { is_default: true } },
    ]),
  );
});

test("an environment that only its maker may change can be copied", async () => {
  replies["GET /v1/environments"] = [environment({ can_change: false, description: "For the web" })];
  const user = open();
  await user.click(await screen.findByRole("button", { name: "Copy Web app" }));
  expect(screen.queryByRole("button", { name: "Edit Web app" })).toBeNull();
  const { spec } = environment({});
  // The copy carries name, description and spec, and nothing else: no id, no version and no
  // secrets.
  expect(sent.at(-1)?.body).toEqual({ name: "Web app (copy)", description: "For the web", spec });
});

test("the monthly limit is saved when its field is left with another amount", async () => {
  const user = open();
  const limit = await screen.findByLabelText<HTMLInputElement>("Monthly cloud limit ($)");
  const notes: (string | undefined)[] = [];
  // Four visits to the field: a new amount, the same amount again, something that is no number,
  // and a blank.
  for (const text of ["25", "25", "a lot", " "]) {
    await user.clear(limit);
    // The Tab leaves the field, which is what sets off saving.
    await user.type(limit, `${text}{Tab}`);
    notes.push(screen.queryByRole("alert")?.textContent);
  }
  const refusal = "Not saved. Enter a number.";
  // Only the third visit is refused, and its message is gone after the fourth.
  expect(notes, "nobody takes it for a limit").toEqual([undefined, undefined, refusal, undefined]);
  // Two requests for four visits: 25 is sent once, repeating it and the refused text send nothing,
  // and the blank sends null to lift the limit.
  expect(sent.map(({ body }) => (body as { cloud_spend_limit_usd: number }).cloud_spend_limit_usd)).toEqual([
    25,
    null,
  ]);
  // The default reply says the GitHub App is not configured, so its section must stay away.
  expect(within(document.body).queryByText("Repository access")).toBeNull();
});

test("a pasted key keeps its lines", async () => {
  replies["GET /v1/environments"] = [environment({})];
  const user = open();
  await user.click(await screen.findByRole("button", { name: "Edit Web app" }));
  // Typed in small letters on purpose; the request below has the name in capitals.
  await user.type(screen.getByLabelText("Name of the credential"), "deploy_key");
  await user.click(screen.getByLabelText("Value of the credential"));
  const value = "-----BEGIN KEY-----\nabc\n-----END KEY-----\n";
  // Pasted as one text, the way a key gets there, so its line breaks reach the field together.
  await user.paste(value);
  await user.click(screen.getByRole("button", { name: "Add" }));
  // The value must arrive unchanged, with its inner line breaks and the last one. Trimming it like
  // a name would alter the key.
  const body = { name: "DEPLOY_KEY", value, build_only: false };
  expect(sent.at(-1)).toEqual({ call: "PUT /v1/environments/env_1/secrets", body });
});
