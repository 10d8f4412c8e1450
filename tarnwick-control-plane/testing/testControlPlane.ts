/*
 * Starts the real server with quick settings and signs people up through its own pages, so that
 * tests act as real accounts. Signing up yields a browser cookie, the cookie yields tokens, and
 * the helpers of an account then use one or the other: `request` and `json` send the API token,
 * `page` sends the cookie. The functions at the end read event streams that such requests bring
 * back.
 */
import type { Account } from "../accounts/accounts.ts";
import { findSignIn } from "../accounts/tokens.ts";
import { type ControlPlane, startControlPlane } from "../server.ts";
import { makeSettings, type Settings } from "../settings.ts";
import { QUICK } from "./quick.ts";
import { allowOpenSandboxes, connectComputer, cookieOf, submit } from "./visitor.ts";

type FileSettings = Parameters<typeof makeSettings>[0];

export interface TestAccount {
  account: Account;
  /** The sign-in that the tokens belong to. */
  sessionId: string;
  apiToken: string;
  accessToken: string;
  /** Browser session of the pages. */
  cookie: string;
  request(path: string, body?: unknown, method?: string): Promise<Response>;
  json<T = Record<string, unknown>>(path: string, body?: unknown, method?: string): Promise<T>;
  /** As a browser does it on the server's own pages. */
  page(path: string, form?: Record<string, string>): Promise<Response>;
}

export interface TestControlPlane extends ControlPlane {
  /** A new person, signed in by the way that the application takes; in a workspace of their own unless invited. */
  signUp(name: string, invitedBy?: TestAccount): Promise<TestAccount>;
}

/** The real server on a free port with everything in memory; without a model server the practice model answers. */
export async function startTestControlPlane(
  file: FileSettings = {},
  process: Partial<Settings> = {},
): Promise<TestControlPlane> {
  // The caller's model settings are laid over the default, so a file that sets other model options
  // but no url still gets "practice".
  const models = { url: "practice", ...file?.models };
  // Later spreads win: a caller may close sign-up or replace a quick setting. The merge is
  // shallow, so passing `sandboxes` replaces that whole object.
  const controlPlane = await startControlPlane(
    makeSettings({ sign_up: "open", ...file, models }, { ...QUICK, ...process }),
  );
  const { url } = controlPlane;
  return {
    ...controlPlane,
    async signUp(name, invitedBy) {
      const email = `${name.toLowerCase()}@example.com`;
      // The inviter submits the form in their own browser session, and the code is cut out of the
      // page that comes back. Without an inviter the code stays empty.
      const page = await invitedBy?.page("/dashboard/invite", { email });
      const invitation = /invitation=([\w-]+)/.exec((await page?.text()) ?? "")?.[1] ?? "";
      const first_account_code = controlPlane.services.firstAccountCode;
      const form = { name, email, password: "correct horse", invitation, first_account_code };
      // The order matters: the cookie made here is what the next two calls use to act as this
      // person.
      const cookie = cookieOf(await submit(url, "/auth/sign-up", form));
      await allowOpenSandboxes(url, cookie);
      const tokens = await connectComputer(url, cookie);
      // Only a missing body makes this a GET. An explicit null is posted as JSON "null".
      const request = (path: string, body?: unknown, method = body === undefined ? "GET" : "POST") =>
        fetch(url + path, {
          method,
          headers: { authorization: `Bearer ${tokens.api_token}`, "content-type": "application/json" },
          body: body === undefined ? null : JSON.stringify(body),
        });
      // The token is looked up in the server's own database, which gives the account and the id of
      // its sign-in.
      const signIn = findSignIn(controlPlane.services.db, tokens.api_token, ["api"]);
      if (!signIn) throw new Error(`${name} could not sign in.`);
      return {
        account: signIn.account,
        sessionId: signIn.grantId,
        apiToken: tokens.api_token,
        accessToken: tokens.access_token,
        cookie,
        request,
        async json<T>(path: string, body?: unknown, method?: string) {
          const reply = await request(path, body, method);
          // Refusals throw here with status and text, so tests that expect one use `request`
          // instead.
          if (!reply.ok) throw new Error(`${path}: ${reply.status} ${await reply.text()}`);
          // A 204 has no body, and parsing it would throw.
          return (reply.status === 204 ? null : await reply.json()) as T;
        },
        // Even an empty object of fields submits the form; only leaving it out fetches the page.
        page: (path, fields) =>
          fields
            ? submit(url, path, fields, cookie)
            : fetch(url + path, { headers: { cookie, accept: "text/html" } }),
      };
    },
  };
}

/** The events of a reply as the application reads them. */
export async function readEvents(reply: Response): Promise<Record<string, unknown>[]> {
  // Waits for the whole reply. Every event ends with a blank line, so the last piece of the split
  // is empty and is dropped: two events give three pieces.
  const blocks = (await reply.text()).split("\n\n");
  const payloads = blocks.slice(0, -1).map((block) => block.replace(/^data: /, ""));
  // The end mark isn't JSON and has to go before parsing.
  return payloads.filter((payload) => payload !== "[DONE]").map((payload) => JSON.parse(payload));
}

/**
 * Events without a delta add nothing to the text.
 */
export const joinDeltas = (events: Record<string, unknown>[]): string =>
  events.map(({ delta }) => delta ?? "").join("");
