/*
 * Connects the account pages and the device sign-in to HTTP: it reads requests, calls the
 * functions that change the database and picks the page, redirect or error. The application starts
 * a ticket and asks for its tokens over JSON, while its user approves the same ticket in the
 * browser. Checks made before a slow step, such as hashing a password, are repeated at the moment
 * of writing, because the state may have changed in between. Addresses to return to pass through
 * localPath whenever they come in from a query or a form.
 */
import { z } from "zod";
import type { App, Group, Services } from "../group.ts";
import { servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { createGuessLimit } from "../shared/guessLimit.ts";
import { noticePage } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { visitorAddress } from "../shared/visitorAddress.ts";
import { type Account, accountMigrations, createAccount, hasAccounts } from "./accounts.ts";
import { mountApplicationPage } from "./applicationPage.ts";
import {
  approveTicket,
  isTicketOpen,
  redeemTicket,
  refuseTicket,
  startTicket,
  ticketMigrations,
} from "./deviceTickets.ts";
import { type CheckFirstAccount, createFirstAccountCheck, needsFirstAccountCode } from "./firstAccount.ts";
import { fieldsOf, newAccount, type PasswordSignIn, parseForm, passwordSignIn, showAgain } from "./forms.ts";
import { findInvitation, redeemInvitation } from "./invitations.ts";
import { approvalPage, codeEntryPage, type FormState, signInPage, signUpPage } from "./pages.ts";
import { mountPasswordPages } from "./passwordPages.ts";
import { endSession, findSession, startSession, systemName } from "./session.ts";
import { findSignIn, revokeGrant, tokenMigrations } from "./tokens.ts";

/**
 * Brings typed codes into the stored form: "abcd efgh" becomes "ABCDEFGH" and then "ABCD-EFGH".
 * Everything but letters is dropped, digits included, so a missing hyphen or extra spaces don't
 * matter. It never rejects a string; a wrong code simply matches no ticket.
 */
const userCode = z
  .string()
  .transform((text) => text.toUpperCase().replace(/[^A-Z]/g, ""))
  .transform((letters) => `${letters.slice(0, 4)}-${letters.slice(4)}`);

const HOME = "/dashboard";

/** Only ever back to a page of this server, as browsers read the address: they leave characters out. */
const localPath = (next = "") =>
  next.startsWith("/") && URL.parse(next, "http://here")?.origin === "http://here" ? next : HOME;

export const accountsGroup: Group = {
  migrations: [accountMigrations, tokenMigrations, ticketMigrations],
  mount(app, services) {
    mountDeviceApi(app, services);
    mountProfile(app, services);
    // Made once and shared by the three mounts below, so that guesses at a password count
    // together, whichever page they are made on. The same goes for checkFirst and its two pages.
    const signIn = passwordSignIn(services);
    const checkFirst = createFirstAccountCheck(services);
    mountApprovalPage(app, services, signIn, checkFirst);
    mountAccountPages(app, services, signIn, checkFirst);
    mountPasswordPages(app, services, signIn);
    mountApplicationPage(app, services);
  },
};

/** What the application itself calls while its user approves in the browser. */
function mountDeviceApi(app: App, { db }: Services): void {
  app.post("/api/auth/device/start", (c) =>
    c.json(startTicket(db, `Tarnwick on ${systemName(c.req.header("user-agent"))}`)),
  );

  app.post("/api/auth/device/token", valid("json", z.object({ device_code: z.string() })), (c) => {
    // A code that was never issued also gives "expired" and so 410, the same as one that ran out.
    // 428 tells the application to go on asking.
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

function mountProfile(app: App, { db, live, git }: Services): void {
  /** Tells who is signed in, and where hosted repositories are: "<workspace>/<repository>", over SSH at a port of its own. */
  app.get("/v1/auth/me", (c) => {
    const { id, name, email, tenantId } = c.var.account;
    return c.json({ id, name, email, tenant_id: tenantId, git_ssh_port: git.sshPort });
  });

  /** Ends the caller's own sign-in, with all of its tokens. */
  app.post("/v1/auth/sign-out", (c) => {
    // Revoked before the recheck, so that the recheck already sees the sign-in as ended.
    revokeGrant(db, c.var.account.id, c.var.sessionId);
    live.recheckAll();
    return c.body(null, 204);
  });
}

function mountApprovalPage(
  app: App,
  services: Services,
  signIn: PasswordSignIn,
  checkFirst: CheckFirstAccount,
): void {
  const { db, settings } = services;
  // One limit for both handlers below, counted by visitor address: trying codes by GET and by POST
  // draws on the same allowance.
  const codeLimit = createGuessLimit(30);
  // A function, because the answer changes as soon as somebody creates an account. createAccount
  // gets it as it is, and not an answer worked out earlier.
  const mayFoundFirst = () => !hasAccounts(db);
  const approval = (code: string, account: Account | null, state?: FormState) =>
    approvalPage(code, account, { isFirst: mayFoundFirst(), isServer: !servesOneUser(settings) }, state);

  /** Never approves by itself: a link alone must not connect somebody's account to a foreign computer. */
  app.get("/auth/device", (c) => {
    const given = c.req.query("code");
    if (!given) return c.html(codeEntryPage());
    const code = userCode.parse(given);
    codeLimit.attempt(visitorAddress(c, settings));
    if (!isTicketOpen(db, code)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    codeLimit.succeeded(visitorAddress(c, settings));
    return c.html(approval(code, findSession(c, db)?.account ?? null));
  });

  app.post("/auth/device", async (c) => {
    const form = await fieldsOf(c);
    const code = userCode.parse(form.code ?? "");
    codeLimit.attempt(visitorAddress(c, settings));
    if (!isTicketOpen(db, code)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    codeLimit.succeeded(visitorAddress(c, settings));
    // The ticket stays open, so the redirect shows the same code again, now with the fields for
    // signing in.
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
    // Read once before the awaits, so that the code check and the choice between creating and
    // signing in rest on the same answer.
    const isFirst = mayFoundFirst();
    let account = findSession(c, db)?.account ?? null;
    if (!account) {
      try {
        if (isFirst) checkFirst(c, form);
        account = isFirst
          ? await createAccount(services, parseForm(newAccount, form), undefined, mayFoundFirst)
          : await signIn(c, form);
      } catch (error) {
        // The ticket is untouched at this point, so the form comes back with the same code and can
        // be sent again.
        return showAgain(c, error, form, (state) => approval(code, null, state));
      }
      startSession(c, db, account);
    }
    // The ticket was open above, but checking a password takes time, in which it may have expired
    // or been approved by somebody else. The UPDATE decides; if it fails, the person stays signed
    // in and only the computer isn't connected.
    if (!approveTicket(db, code, account)) {
      return c.html(codeEntryPage("This code isn't valid any more. Start again in Tarnwick."), 410);
    }
    return c.html(noticePage("You're signed in", "Go back to Tarnwick. You can close this tab."));
  });
}

function mountAccountPages(
  app: App,
  services: Services,
  signIn: PasswordSignIn,
  checkFirst: CheckFirstAccount,
): void {
  const { db, settings } = services;
  app.get("/auth/sign-in", (c) => {
    const next = localPath(c.req.query("next"));
    // With no account yet there is nothing to sign in to, so the first visitor is led to the
    // sign-up page and keeps the address they wanted.
    if (!hasAccounts(db)) return c.redirect(`/auth/sign-up?next=${encodeURIComponent(next)}`);
    return c.html(signInPage(next));
  });

  app.post("/auth/sign-in", async (c) => {
    const form = await fieldsOf(c);
    // Checked again although the page was given a checked address: the hidden field comes back as
    // form data, which the sender can change.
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

  // Without an invitation, a new account is possible only where sign-up is open or while the
  // server has no account at all.
  const mayFoundWorkspace = () => settings.sign_up === "open" || !hasAccounts(db);

  const signUp = (
    options: { invitation: string; invited: ReturnType<typeof findInvitation>; next: string },
    state?: FormState,
  ) => signUpPage({ ...options, needsCode: needsFirstAccountCode(services) }, state);

  app.get("/auth/sign-up", (c) => {
    const invitation = c.req.query("invitation") ?? "";
    const invited = findInvitation(db, invitation);
    if (!invited && !mayFoundWorkspace()) {
      return c.html(
        noticePage("An invitation is needed", "Ask the owner of your workspace for a new link."),
        403,
      );
    }
    return c.html(signUp({ invitation, invited, next: localPath(c.req.query("next")) }));
  });

  app.post("/auth/sign-up", async (c) => {
    const form = await fieldsOf(c);
    const { invitation = "" } = form;
    const next = localPath(form.next);
    const invited = findInvitation(db, invitation);
    try {
      checkFirst(c, form);
      // Handed to createAccount instead of being called here, so a mistake in the form, which
      // parseForm reports first, doesn't use up the invitation. redeemInvitation deletes the row
      // and is true only for the request that did so, which lets one of two simultaneous sign-ups
      // through.
      const allowed = () => (invited ? redeemInvitation(db, invitation) : mayFoundWorkspace());
      // The address in the invitation replaces the one in the form, since a read-only field can
      // still be altered before sending. An invitation without an address leaves the form's own.
      const fields = parseForm(newAccount, { ...form, email: invited?.email ?? form.email });
      startSession(c, db, await createAccount(services, fields, invited, allowed));
    } catch (error) {
      return showAgain(c, error, form, (state) => signUp({ invitation, invited, next }, state));
    }
    // Who comes to a server has to get the application first.
    return c.redirect(servesOneUser(settings) || next !== HOME ? next : "/auth/application");
  });
}
