/*
 * Serves the account page and handles the forms on it. One `render` puts the page together from
 * the sections, and the handlers below check who is asking, read the form, write, note it in the
 * audit log and redirect to the page. The two that make a link show the page directly instead,
 * because the link appears only in that answer. Forms for roles, modules and MCP servers also send
 * what the page had shown, so that joinChanges can compare it with what is stored by now. The
 * session check has to be registered before the routes, since they take the account from it.
 */
import type { Context } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { sameValue } from "../../src/lib/sameValue.ts";
import {
  type Account,
  confirmEmail,
  isHost,
  listFormerMembers,
  listMembers,
  requireFreeEmail,
} from "../accounts/accounts.ts";
import { email, parseForm } from "../accounts/forms.ts";
import { createInvitation, withdrawInvitation } from "../accounts/invitations.ts";
import { createPasswordLink } from "../accounts/passwords.ts";
import { requireSession } from "../accounts/session.ts";
import { revokeGrant } from "../accounts/tokens.ts";
import type { Group, SignedIn } from "../group.ts";
import { mcpPolicy, mcpPolicyOf } from "../org/mcpPolicy.ts";
import { disabledModules, disabledModulesOf, MODULES } from "../org/modules.ts";
import { ROLES, type Role, requireOwner, rolesOf, setRoles } from "../rights/roles.ts";
import { consentSection, mountConsent } from "../sandbox/consent.ts";
import { servesOneUser } from "../settings.ts";
import { audit } from "../shared/audit.ts";
import { failure } from "../shared/errors.ts";
import { joinChanges } from "../shared/joinChanges.ts";
import { page } from "../shared/page.ts";
import { devicePolicy, devicePolicyOf } from "../varo/devicePolicy.ts";
import { endAccess, requireMember, restoreAccess } from "./members.ts";
import { mountPeople, peopleSection, type UnsavedProfile } from "./people.ts";
import { mountRecords, recordSections } from "./records.ts";
import {
  applicationSection,
  auditSection,
  feedbackSection,
  mailSection,
  mcpPolicySection,
  membersSection,
  modelsSection,
  modelUseSection,
  modulesSection,
  type NewLink,
  rolesSection,
  signInsSection,
  varoSection,
} from "./sections.ts";
import { readShown } from "./shown.ts";

/**
 * Splits at commas and white space in any mixture and drops empty pieces: “a, b,,c” gives a, b and
 * c. A missing field gives an empty list.
 */
const idList = (text: unknown) =>
  String(text ?? "")
    .split(/[\s,]+/)
    .filter(Boolean);

/**
 * The forms about one person hold the account id in a hidden field of this name.
 */
const personIn = async (c: Context) => String((await c.req.parseBody()).person);

/** The account in the browser, and for the owner what the workspace decides for its members. */
export const ownerPagesGroup: Group = {
  mount(app, services) {
    const { db, models, live, mail, settings, address } = services;
    // Hono runs handlers in the order they were registered, so this stands before the routes that
    // rely on `c.var.account`.
    app.use("/dashboard/*", requireSession(db));

    // Both extras are optional: a link that was just made, or a profile that couldn't be saved. A
    // plain visit passes neither.
    const render = async (
      { account, sessionId }: SignedIn,
      { link, unsaved }: { link?: NewLink; unsaved?: UnsavedProfile } = {},
    ) => {
      // Decides here about the sections that are the owner's alone. Those for members, people and
      // records get the account and work out themselves what it may see.
      const owner = account.role === "owner";
      return page(
        { title: "Your account", width: "wide" },
        html`<div class="row">
            <div><h1>${account.name}</h1><p class="muted">${account.email}</p></div>
            <form method="post" action="/auth/sign-out"><button>Sign out</button></form>
          </div>
          ${servesOneUser(settings) ? "" : applicationSection()}
          ${modelsSection(await models.current(), isHost(db, account))} ${owner ? mailSection(mail.ready ? settings.mail?.address : undefined) : ""}
          ${modelUseSection(db, account)}
          ${membersSection(db, account, link)}
          ${owner ? rolesSection(db, account) : ""}
          ${peopleSection(db, account, unsaved)} ${recordSections(db, account)}
          ${signInsSection(db, account, sessionId)} ${owner ? modulesSection(db, account) : ""}
          ${owner ? consentSection(services, account) : ""}
          ${owner ? varoSection(db, account) : ""} ${owner ? mcpPolicySection(db, account) : ""} ${owner ? feedbackSection(db, account) : ""}
          ${owner ? auditSection(db, account) : ""}`,
      );
    };

    // These three add their own routes below the same path, so the session check above covers them
    // too.
    mountRecords(app, services);
    // People's handler passes the unsaved profile by itself; it is wrapped here into the options
    // that `render` expects.
    mountPeople(app, services, (signedIn, unsaved) => render(signedIn, { unsaved }));
    mountConsent(app, services);
    app.get("/dashboard", async (c) => c.html(await render(c.var)));

    app.post("/dashboard/invite", async (c) => {
      requireOwner(c.var.account);
      // Parsed before anything is looked up, so that later steps work with a checked address.
      const invitee = parseForm(email, (await c.req.parseBody()).email);
      // Upper and lower case don't count, so somebody who left is recognised however the owner
      // types the address.
      const isTheirs = (person: Account) => person.email.toLowerCase() === invitee.toLowerCase();
      // Asked before requireFreeEmail, so that the owner is told where to let the person back in.
      // The account of somebody who has left still exists.
      const former = listFormerMembers(db, c.var.account.tenantId).find(isTheirs);
      if (former)
        throw failure(409, `${former.name} was here before. Let them back in under “People who have left”.`);
      requireFreeEmail(db, invitee);
      const invitation = createInvitation(db, c.var.account.tenantId, invitee);
      audit(db, c.var.account, "invited", invitee);
      const link = `${address()}/auth/sign-up?invitation=${invitation}`;
      const text = `Send this link to ${invitee}. It works once, for a week.`;
      // No redirect: the link is held in this answer alone and would be gone on the next page.
      return c.html(await render(c.var, { link: { text, address: link } }));
    });

    app.post("/dashboard/withdraw-invitation", async (c) => {
      requireOwner(c.var.account);
      const { invitation } = await c.req.parseBody();
      // The log gets an entry only if something was withdrawn, so pressing the button twice
      // doesn't record it twice.
      if (withdrawInvitation(db, c.var.account.tenantId, String(invitation)))
        audit(db, c.var.account, "took back", "an invitation");
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/password-link", async (c) => {
      // requireMember also checks that the caller is the owner, which is why requireOwner isn't
      // called here.
      const { id, name } = requireMember(services, c.var.account, await personIn(c));
      const link = `${address()}/auth/new-password?link=${createPasswordLink(db, id)}`;
      audit(db, c.var.account, "made", `a link for a new password of ${name}`);
      const text = `Send this link to ${name}. It works once, for a day.`;
      return c.html(await render(c.var, { link: { text, address: link } }));
    });

    app.post("/dashboard/confirm-email", async (c) => {
      // Name and address come from the stored account; the form sends only the id.
      const { id, name, email } = requireMember(services, c.var.account, await personIn(c));
      confirmEmail(db, id);
      audit(db, c.var.account, "confirmed", `the address of ${name}`, email);
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/end-access", async (c) => {
      // The check of the owner and the audit entry are both in endAccess.
      endAccess(services, c.var.account, await personIn(c));
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/restore-access", async (c) => {
      restoreAccess(services, c.var.account, await personIn(c));
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/revoke", async (c) => {
      // Open to members too, not just the owner: the caller's own account id goes along with the
      // grant.
      revokeGrant(db, c.var.account.id, String((await c.req.parseBody()).grant));
      // After the grant is revoked, so that connections are checked against the new state.
      live.recheckAll();
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/roles", async (c) => {
      requireOwner(c.var.account);
      // `all` keeps repeated names: with several boxes ticked for a role the value is an array,
      // with one it is a string, with none the name is missing.
      const form = await c.req.parseBody({ all: true });
      // For each account id the roles that the page had shown, as rolesSection wrote them into the
      // hidden field.
      const read = readShown(
        z.record(z.string(), z.array(z.custom<Role>((role) => String(role) in ROLES))),
        form.read,
      );
      const roles = Object.keys(ROLES) as Role[];
      // All members are saved in one transaction, so a conflict over one of them doesn't leave the
      // others half changed.
      db.transaction(() => {
        for (const { id, name } of listMembers(db, c.var.account.tenantId)) {
          // Boxes are named by role, so a person's roles are gathered by asking for each role
          // whether the id is among its values. Wrapping and flattening treats a single string, an
          // array and a missing field alike.
          const chosen = roles.filter((role) => [form[role] ?? []].flat().includes(id)).sort();
          // Both lists are sorted, here and in the hidden field, so that a different order doesn't
          // look like a change.
          const now = rolesOf(db, id).sort();
          // Somebody who wasn't on the page when it was loaded counts as having had no roles then.
          // Without the hidden field, undefined is passed as the starting point.
          const { given } = joinChanges(read && { given: read[id] ?? [] }, { given: now }, { given: chosen });
          // Members whose roles stay the same are neither written nor logged; otherwise each save
          // would add an entry for everybody.
          if (sameValue(now, given)) continue;
          setRoles(db, id, given);
          const names = given.map((role) => ROLES[role]).join(", ") || "none";
          audit(db, c.var.account, "changed", `the roles of ${name}`, names);
        }
      });
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/modules", async (c) => {
      requireOwner(c.var.account);
      const { tenantId } = c.var.account;
      const form = await c.req.parseBody({ all: true });
      // Browsers send ticked boxes only, and the same wrapping covers none, one or several of
      // them.
      const enabled = [form.enabled ?? []].flat();
      // The form says what is on, but the store keeps what is off, so the choice is turned round:
      // of three modules with the first and third ticked, the second is stored. A module that the
      // stored list doesn't name counts as on.
      const { disabled } = joinChanges(
        readShown(disabledModules, form.read),
        disabledModulesOf.read(db, tenantId),
        { disabled: Object.keys(MODULES).filter((id) => !enabled.includes(id)) },
      );
      disabledModulesOf.write(db, tenantId, { disabled });
      audit(
        db,
        c.var.account,
        "changed",
        "the modules",
        disabled.length ? `off: ${disabled.join(", ")}` : "all on",
      );
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/varo", async (c) => {
      requireOwner(c.var.account);
      // A single choice, written without comparing it with an earlier state: the last save wins.
      const policy = devicePolicy.parse(await c.req.parseBody());
      devicePolicyOf.write(db, c.var.account.tenantId, policy);
      audit(db, c.var.account, "changed", "where VARO answers", policy.device);
      return c.redirect("/dashboard");
    });

    app.post("/dashboard/mcp-policy", async (c) => {
      requireOwner(c.var.account);
      const form = await c.req.parseBody();
      // An unticked box is missing from the form and becomes false, or “open” in the case of the
      // mode. The keys are written out one by one, so a new field in the form has to be added here
      // as well.
      const policy = mcpPolicy.parse({
        mode: form.allowlist ? "allowlist" : "open",
        allowed: idList(form.allowed),
        blocked: idList(form.blocked),
        required: idList(form.required),
        default_on: idList(form.default_on),
        allow_custom: Boolean(form.allow_custom),
        managed: Boolean(form.managed),
      });
      const { tenantId } = c.var.account;
      // Joined with what was stored meanwhile, so that saving an old page doesn't quietly undo
      // somebody else's change.
      const joined = joinChanges(readShown(mcpPolicy, form.read), mcpPolicyOf.read(db, tenantId), policy);
      mcpPolicyOf.write(db, tenantId, joined);
      audit(db, c.var.account, "changed", "the policy for MCP servers");
      return c.redirect("/dashboard");
    });
  },
};
