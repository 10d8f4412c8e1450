import { getConnInfo } from "@hono/node-server/conninfo";
import type { Context } from "hono";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { App, Group, Services } from "../shared/group.ts";
import { createGuessLimit } from "../shared/guessLimit.ts";
import { valid } from "../shared/validation.ts";
import { type Html, noticePage } from "../site/layout.ts";
import { type Account, accountMigrations, checkPassword, createAccount, hasAccounts } from "./accounts.ts";
import {
  approveTicket,
  isTicketOpen,
  redeemTicket,
  refuseTicket,
  startTicket,
  ticketMigrations,
} from "./deviceTickets.ts";
import { findInvitation, redeemInvitation } from "./invitations.ts";
import { approvalPage, codeEntryPage, type FormState, signInPage, signUpPage } from "./pages.ts";
import { endSession, findSession, startSession, systemName } from "./session.ts";
import { findSignIn, tokenMigrations } from "./tokens.ts";

const email = z.string().trim().toLowerCase().pipe(z.email("Enter an e-mail address."));
const password = z.string().min(1, "Enter a password.").max(200);
const credentials = z.object({ email, password });
const newAccount = z.object({
  name: z.string().trim().min(1, "Enter your name.").max(80),
  email,
  password: z.string().min(8, "Choose a password of at least 8 characters.").max(200),
});
const userCode = z
  .string()
  .transform((text) => text.toUpperCase().replace(/[^A-Z]/g, ""))
  .transform((letters) => `${letters.slice(0, 4)}-${letters.slice(4)}`);

const fields = async (c: Context) => (await c.req.parseBody()) as Record<string, string>;

function parseForm<T>(schema: z.ZodType<T>, form: Record<string, string>): T {
  const result = schema.safeParse(form);
  if (!result.success) throw failure(422, result.error.issues[0]?.message ?? "Check the form.");
  return result.data;
}

/** Only ever back to a page of this server. */
const localPath = (next: string | undefined) => (next && /^\/(?![/\\])/.test(next) ? next : "/dashboard");

export const accountsGroup: Group = {
  migrations: [accountMigrations, tokenMigrations, ticketMigrations],
  mount(app, services) {
    mountDeviceApi(app, services);
    mountProfile(app, services);
    const signIn = passwordSignIn(services.db);
    mountApprovalPage(app, services.db, signIn);
    mountAccountPages(app, services, signIn);
  },
};

/** What the application itself calls while its user approves in the browser. */
function mountDeviceApi(app: App, { db }: Services): void {
  app.post("/api/auth/device/start", (c) =>
    c.json(startTicket(db, `Tarnwick on ${systemName(c.req.header("user-agent"))}`)),
  );

  app.post("/api/auth/device/token", valid("json", z.object({ device_code: z.string() })), (c) => {
    const redemption = redeemTicket(db, c.req.valid("json").device_code);
    if (redemption === "pending") throw failure(428, "Waiting for approval in the browser.");
    if (redemption === "expired") throw failure(410, "This sign-in code has expired.");
    return c.json(redemption);
  });

  app.get("/api/auth/device/me", (c) => {
    const token = c.req.header("authorization")?.replace(/^Bearer +/i, "") ?? "";
    const account = findSignIn(db, token, ["access", "api"])?.account;
    if (!account) throw failure(401, "Sign in again.");
    return c.json({
      email: account.email,
      name: account.name,
      plan: "self-hosted",
      role: account.role === "owner" ? "Owner" : "Member",
      tenant_name: account.tenantName,
    });
  });
}

/** Where hosted repositories are found: "<workspace>/<repository>", over SSH at a port of its own. */
function mountProfile(app: App, { git }: Services): void {
  app.get("/v1/auth/me", (c) => {
    const { id, name, email, tenantId } = c.var.account;
    return c.json({ id, name, email, tenant_id: tenantId, git_ssh_port: git.sshPort });
  });
}

/** Passwords and codes are guessed from somewhere: limits count by address. */
const clientAddress = (c: Context) => getConnInfo(c).remote.address ?? "unknown";

/** Shows the same form again with what went wrong; other failures go on. */
function showAgain(
  c: Context,
  error: unknown,
  form: Record<string, string>,
  render: (state: FormState) => Html,
) {
  if (!(error instanceof HTTPException)) throw error;
  return c.html(render({ error: error.message, email: form.email, name: form.name }), error.status);
}

type PasswordSignIn = (c: Context, form: Record<string, string>) => Promise<Account>;

function passwordSignIn(db: Database): PasswordSignIn {
  const limit = createGuessLimit(10);
  return async (c, form) => {
    const { email, password } = parseForm(credentials, form);
    const key = `${clientAddress(c)} ${email}`;
    limit.attempt(key);
    const account = await checkPassword(db, email, password);
    if (!account) throw failure(403, "The e-mail address or the password is wrong.");
    limit.succeeded(key);
    return account;
  };
}

function mountApprovalPage(app: App, db: Database, signIn: PasswordSignIn): void {
  const codeLimit = createGuessLimit(30);
  const mayFoundFirst = () => !hasAccounts(db);

  /** Never approves by itself: a link alone must not connect somebody's account to a foreign computer. */
  app.get("/auth/device", (c) => {
    const given = c.req.query("code");
    if (!given) return c.html(codeEntryPage());
    const code = userCode.parse(given);
    codeLimit.attempt(clientAddress(c));
    if (!isTicketOpen(db, code)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    codeLimit.succeeded(clientAddress(c));
    return c.html(approvalPage(code, findSession(c, db)?.account ?? null, mayFoundFirst()));
  });

  app.post("/auth/device", async (c) => {
    const form = await fields(c);
    const code = userCode.parse(form.code ?? "");
    codeLimit.attempt(clientAddress(c));
    if (!isTicketOpen(db, code)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    codeLimit.succeeded(clientAddress(c));
    if (form.decision === "switch") {
      endSession(c, db);
      return c.redirect(`/auth/device?code=${code}`);
    }
    if (form.decision === "refuse") {
      refuseTicket(db, code);
      return c.html(
        noticePage("Nothing was connected", "The code is void. Start again in Tarnwick if it was you."),
      );
    }
    const isFirst = mayFoundFirst();
    let account = findSession(c, db)?.account ?? null;
    if (!account) {
      try {
        account = isFirst
          ? await createAccount(db, parseForm(newAccount, form), undefined, mayFoundFirst)
          : await signIn(c, form);
      } catch (error) {
        return showAgain(c, error, form, (state) => approvalPage(code, null, mayFoundFirst(), state));
      }
      startSession(c, db, account);
    }
    if (!approveTicket(db, code, account)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    return c.html(noticePage("You're signed in", "Go back to Tarnwick. You can close this tab."));
  });
}

function mountAccountPages(app: App, { db, settings }: Services, signIn: PasswordSignIn): void {
  app.get("/auth/sign-in", (c) => {
    const next = localPath(c.req.query("next"));
    if (!hasAccounts(db)) return c.redirect(`/auth/sign-up?next=${encodeURIComponent(next)}`);
    return c.html(signInPage(next));
  });

  app.post("/auth/sign-in", async (c) => {
    const form = await fields(c);
    const next = localPath(form.next);
    try {
      startSession(c, db, await signIn(c, form));
    } catch (error) {
      return showAgain(c, error, form, (state) => signInPage(next, state));
    }
    return c.redirect(next);
  });

  app.post("/auth/sign-out", (c) => {
    endSession(c, db);
    return c.redirect("/auth/sign-in");
  });

  const mayFoundWorkspace = () => settings.sign_up === "open" || !hasAccounts(db);

  app.get("/auth/sign-up", (c) => {
    const invitation = c.req.query("invitation") ?? "";
    const workspace = findInvitation(db, invitation)?.workspace;
    if (!workspace && !mayFoundWorkspace()) {
      return c.html(
        noticePage("An invitation is needed", "Ask the owner of your workspace for a new link."),
        403,
      );
    }
    return c.html(signUpPage({ invitation, workspace, next: localPath(c.req.query("next")) }));
  });

  app.post("/auth/sign-up", async (c) => {
    const form = await fields(c);
    const { invitation = "" } = form;
    const next = localPath(form.next);
    const invited = findInvitation(db, invitation);
    try {
      const allowed = () => (invited ? redeemInvitation(db, invitation) : mayFoundWorkspace());
      startSession(c, db, await createAccount(db, parseForm(newAccount, form), invited?.tenantId, allowed));
    } catch (error) {
      const workspace = invited?.workspace;
      return showAgain(c, error, form, (state) => signUpPage({ invitation, workspace, next }, state));
    }
    return c.redirect(next);
  });
}
