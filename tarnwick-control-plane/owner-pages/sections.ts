/*
 * Renders the cards of the account page from what is stored. The functions here only read; writing
 * happens in the handlers that the forms post to, so field names and hidden values must match what
 * those handlers expect. A card with nothing to show is mostly an empty string, which leaves no
 * trace on the page. Forms whose changes are joined with those of others carry the state they were
 * drawn from, written by shownField and read back on saving.
 */
import { html } from "hono/html";
import { formatUsd } from "../../src/lib/format/money.ts";
import { formatDay } from "../../src/lib/format/time.ts";
import { type Account, listConfirmed, listFormerMembers, listMembers } from "../accounts/accounts.ts";
import { listInvitations } from "../accounts/invitations.ts";
import { listGrants } from "../accounts/tokens.ts";
import { type ModelUse, sumModelUse } from "../billing/modelUse.ts";
import type { FoundServer } from "../models/findServer.ts";
import { listFeedback } from "../org/feedback.ts";
import { mcpPolicyOf } from "../org/mcpPolicy.ts";
import { disabledModulesOf, MODULES } from "../org/modules.ts";
import { ROLES, type Role, rolesOf } from "../rights/roles.ts";
import { listAudit } from "../shared/audit.ts";
import type { Database } from "../shared/database.ts";
import type { Html } from "../shared/page.ts";
import { DEVICE_POLICIES, devicePolicyOf } from "../varo/devicePolicy.ts";
import { shownField } from "./shown.ts";

/**
 * Built once for all entries. The audit log prints “UTC” behind each time, so the zone here and
 * that word belong together.
 */
const times = new Intl.DateTimeFormat("en-US", { dateStyle: "medium", timeStyle: "short", timeZone: "UTC" });
/**
 * Takes a date as ISO text; callers that hold another form convert it first.
 */
const day = (iso: string) => formatDay(iso, "en-US");

/**
 * The practice model gets its own text, and the button to connect another is shown only to those
 * who may do so. Otherwise up to six model ids are listed: with eight models the text says “8
 * models”, names six and ends in “…”. With none it says “0 models” and adds a note that asks
 * whether the server is running.
 */
export function modelsSection({ server, models, isPractice }: FoundServer, mayConnect: boolean): Html {
  const text = isPractice
    ? html`<p>The built-in practice model answers. It is no AI and only follows plain instructions.</p>
        ${mayConnect ? html`<a class="button primary" href="/docs#models">Connect a real model</a>` : ""}`
    : html`<p><strong>${server.name}</strong> answers with ${models.length} model${models.length === 1 ? "" : "s"}${
        models.length
          ? html`: <span class="muted">${models
              .slice(0, 6)
              .map(({ id }) => id)
              .join(", ")}${models.length > 6 ? "…" : ""}</span>`
          : ""
      }</p>
        ${models.length === 0 ? html`<p class="note fail">It doesn't list any model now. Is it running?</p>` : ""}`;
  return html`<section class="card"><h2>Models</h2>${text}</section>`;
}

/**
 * Used for the calculation and for the heading, so the two can't differ.
 */
const USE_DAYS = 30;

/**
 * Lists the use for each name and model, or nothing at all if there was none in the period.
 */
export function modelUseSection(db: Database, account: Account): Html | "" {
  // 30 days are 2,592,000,000 milliseconds, counted back from now.
  const since = new Date(Date.now() - USE_DAYS * 24 * 3600_000).toISOString();
  // The first ten characters of the ISO text are the day in UTC, so the count starts with a whole
  // day and not at the present hour.
  const sums = sumModelUse(db, account, since.slice(0, 10));
  if (sums.length === 0) return "";
  // Input and output tokens are added up. One answer with 1,200 and 300 tokens and no price reads
  // “1 answer, 1,500 tokens”.
  const figures = ({ answers, input_tokens, output_tokens, used_usd }: ModelUse) => {
    const tokens = (input_tokens + output_tokens).toLocaleString("en-US");
    // Without a price nothing is printed, rather than an amount of zero.
    const price = used_usd > 0 ? `, ${formatUsd(used_usd)}` : "";
    return `${answers.toLocaleString("en-US")} answer${answers === 1 ? "" : "s"}, ${tokens} tokens${price}`;
  };
  return html`<section class="card">
    <h2>Use of models in the last ${USE_DAYS} days</h2>
    <ul class="rows">
      ${sums.map(
        (use) =>
          html`<li><span>${use.name}<br /><span class="muted small">${use.model}</span></span><span class="muted small">${figures(use)}</span></li>`,
      )}
    </ul>
  </section>`;
}

/**
 * The page passes undefined as long as mail isn't ready, so an address that is set but not in use
 * yet isn't shown as working.
 */
export const mailSection = (address: string | undefined): Html => html`<section class="card">
  <h2>Mail</h2>
  ${
    address
      ? html`<p>The team modules send and receive mail as <strong>${address}</strong>.</p>`
      : html`<p>No account yet: the team modules can't send mail.</p><a class="button" href="/docs/team#mail">Add one</a>`
  }
</section>`;

/** What was made by the button that was just pressed, and is shown this once. */
export interface NewLink {
  /**
   * Tells the owner whom to send the link to and how long it works; shown as the label of the
   * field.
   */
  text: string;
  /**
   * The link itself, in a read-only field from which it can be copied.
   */
  address: string;
}

/** Opened first, so that nothing happens by one press. */
const memberActions = (
  { id, name, email }: Account,
  isConfirmed: boolean,
): Html => html`<form method="post" class="below">
  <input type="hidden" name="person" value="${id}" />
  <div class="actions">
    <button formaction="/dashboard/password-link">Make a link for a new password</button>
    ${isConfirmed ? "" : html`<button formaction="/dashboard/confirm-email">Confirm the address</button>`}
  </div>
  <details class="below">
    <summary>End ${name}'s access</summary>
    <p class="muted small below">This signs ${name} out everywhere, stops what runs for them and ends links that they gave to outsiders. What they made stays; what they had shared is yours to look after.</p>
    <div class="actions"><button formaction="/dashboard/end-access">End it now</button></div>
  </details>
  ${
    isConfirmed
      ? ""
      : html`<p class="muted small below">${name} chose the address ${email} when joining. Confirm it if you know that it's theirs: an import from Slack then gives them its private conversations.</p>`
  }
</form>`;

/**
 * The same card for everybody, with more in it for the owner: actions for each member, the form to
 * invite, open invitations and those who have left. Others see names, addresses and who the owner
 * is.
 */
export function membersSection(db: Database, account: Account, link?: NewLink): Html {
  const isOwner = account.role === "owner";
  // Collected once as a set, so that each row only has to look its id up.
  const confirmed = new Set(listConfirmed(db, account.tenantId).map(({ id }) => id));
  // Rows open up only for the owner and only for other people. The owner's own row stays plain,
  // which fits requireMember: it refuses the owner's account for these actions.
  const row = (member: Account) => {
    const text = html`<span>${member.name} <span class="muted">${member.email}</span></span>`;
    return member.role === "owner" || !isOwner
      ? html`<li>${text}<span class="muted small">${member.role === "owner" ? "Owner" : "Member"}</span></li>`
      : html`<li><details class="wide"><summary>${text}</summary>${memberActions(member, confirmed.has(member.id))}</details></li>`;
  };
  // Others get empty lists, so that the checks on length below also hide these blocks from them.
  const invitations = isOwner ? listInvitations(db, account.tenantId) : [];
  const former = isOwner ? listFormerMembers(db, account.tenantId) : [];
  // A new link stands right below the members and only in the answer that made it. An invitation
  // without an address is shown as one for anybody with the link, and its end is turned into ISO
  // text because `day` takes that.
  return html`<section class="card">
    <h2>${account.tenantName}</h2>
    <ul class="rows">${listMembers(db, account.tenantId).map(row)}</ul>
    ${link ? html`<label>${link.text}<input readonly value="${link.address}" /></label>` : ""}
    ${
      isOwner
        ? html`<form method="post" action="/dashboard/invite" class="below">
            <label>A teammate's e-mail <input name="email" type="email" required maxlength="200" autocomplete="off" /></label>
            <button>Invite a teammate</button>
          </form>`
        : ""
    }
    ${
      invitations.length > 0
        ? html`<h3>Open invitations</h3><ul class="rows">${invitations.map(({ id, email, expires_at }) => {
            const invitee = email ?? "anybody with the link";
            return html`<li><span>${invitee} <span class="muted small">until ${day(new Date(expires_at).toISOString())}</span></span>
            <form method="post" action="/dashboard/withdraw-invitation"><input type="hidden" name="invitation" value="${id}" /><button class="small" aria-label="Take back the invitation of ${invitee}">Take back</button></form></li>`;
          })}</ul>`
        : ""
    }
    ${
      former.length > 0
        ? html`<details class="below"><summary>People who have left</summary>
            <p class="muted small">Whoever is let back in signs in as before. Roles, links and what went over to you stay as they are.</p><ul class="rows">${former.map(
              ({ id, name, email }) => html`<li><span>${name} <span class="muted">${email}</span></span>
            <form method="post" action="/dashboard/restore-access"><input type="hidden" name="person" value="${id}" /><button class="small" aria-label="Let ${name} back in">Let back in</button></form></li>`,
            )}</ul></details>`
        : ""
    }
  </section>`;
}

/** Nobody works in the browser: those who come to a server need the application as well. */
export const applicationSection = (): Html => html`<section class="card">
  <h2>Tarnwick on your computer</h2>
  <p>You work in the application, which uses this server.</p>
  <a class="button" href="/auth/application">Get Tarnwick</a>
</section>`;

/** Check boxes are named by role and hold the account. */
export function rolesSection(db: Database, { tenantId }: Account): Html | "" {
  // The owner gets no boxes, as the owner may do everything anyway. With nobody else in the
  // workspace the card is left out.
  const members = listMembers(db, tenantId).filter(({ role }) => role !== "owner");
  if (members.length === 0) return "";
  const row = ({ id, name }: Account) => {
    const roles = rolesOf(db, id);
    // The entries of ROLES come with plain strings as keys, hence the cast when they are compared
    // with the roles held.
    const check = ([role, label]: [string, string]) =>
      html`<label class="check"><input type="checkbox" name="${role}" value="${id}" aria-label="${label}: ${name}" ${roles.includes(role as Role) ? "checked" : ""} />${label}</label>`;
    return html`<li><span>${name}</span><span class="row">${Object.entries(ROLES).map(check)}</span></li>`;
  };
  // The hidden field holds the roles of each member by id, sorted in the same way as the handler
  // sorts them. On saving, it shows which boxes this person really changed.
  return html`<section class="card">
    <h2>Roles</h2>
    <p class="muted">What members may do beyond their own work. You may do all of it.</p>
    <form method="post" action="/dashboard/roles">
      ${shownField(Object.fromEntries(members.map(({ id }) => [id, rolesOf(db, id).sort()])))}
      <ul class="rows">${members.map(row)}</ul>
      <button>Save</button>
    </form>
  </section>`;
}

/**
 * Lists the sign-ins of this account alone, for members as well as the owner. `current` is the id
 * of the session that asks, so that people can tell this browser from the others before they sign
 * one out.
 */
export const signInsSection = (
  db: Database,
  account: Account,
  current: string,
): Html => html`<section class="card">
  <h2>Where you're signed in</h2>
  <ul class="rows">
    ${listGrants(db, account.id).map(
      (grant) => html`<li>
        <span>${grant.label}${grant.id === current ? " (this browser)" : ""}<br /><span class="muted small">Since ${day(grant.created_at)}, last used ${day(grant.used_at)}</span></span>
        <form method="post" action="/dashboard/revoke"><input type="hidden" name="grant" value="${grant.id}" /><button class="small" aria-label="Sign out ${grant.label}">Sign out</button></form>
      </li>`,
    )}
  </ul>
  <a class="button" href="/auth/password">Change your password</a>
</section>`;

export function modulesSection(db: Database, { tenantId }: Account): Html {
  // Stored is what is switched off, while the boxes show what is on; hence a box is ticked when
  // its id isn't in the list.
  const { disabled } = disabledModulesOf.read(db, tenantId);
  // The hidden field has the same shape as the stored setting, an object with `disabled`, so that
  // the handler can compare the two directly.
  return html`<section class="card">
    <h2>Modules</h2>
    <p class="muted">What the members of this workspace see in Tarnwick.</p>
    <form method="post" action="/dashboard/modules">
      ${shownField({ disabled })}
      <div class="checks">
        ${Object.entries(MODULES).map(
          ([id, label]) =>
            html`<label class="check"><input type="checkbox" name="enabled" value="${id}" ${disabled.includes(id) ? "" : "checked"} />${label}</label>`,
        )}
      </div>
      <button>Save</button>
    </form>
  </section>`;
}

/**
 * Radio buttons, because exactly one of the policies applies. There is no hidden state here, as
 * the handler writes the choice without joining it.
 */
export function varoSection(db: Database, { tenantId }: Account): Html {
  const { device } = devicePolicyOf.read(db, tenantId);
  return html`<section class="card">
    <h2>VARO</h2>
    <p class="muted">Whether the assistant answers with a model on people's own computers.</p>
    <form method="post" action="/dashboard/varo">
      <div class="checks">
        ${Object.entries(DEVICE_POLICIES).map(
          ([id, label]) =>
            html`<label class="check"><input type="radio" name="device" value="${id}" ${id === device ? "checked" : ""} />${label}</label>`,
        )}
      </div>
      <button>Save</button>
    </form>
  </section>`;
}

/**
 * The keys are both fields of the policy and names of inputs. The handler reads each of them by
 * name, so a new list needs a line there too.
 */
const LISTS = {
  allowed: "Allowed when only listed servers may run",
  blocked: "Blocked",
  required: "Installed for everybody",
  default_on: "Installed once, may be removed",
} as const;

/**
 * Draws three boxes and one text field for each list from the stored policy. The whole policy also
 * goes into the hidden field, so that on saving a change made elsewhere can be told from one made
 * here.
 */
export function mcpPolicySection(db: Database, { tenantId }: Account): Html {
  const policy = mcpPolicyOf.read(db, tenantId);
  // The name passed in is what the handler looks for. “allowlist” isn't a field of the policy: the
  // handler turns it into the mode.
  const check = (name: string, on: boolean, label: string) =>
    html`<label class="check"><input type="checkbox" name="${name}" ${on ? "checked" : ""} />${label}</label>`;
  // Ids are joined with a comma and a space, which the handler splits again, so an unchanged field
  // comes back as the same list.
  return html`<section class="card">
    <h2>MCP servers</h2>
    <form method="post" action="/dashboard/mcp-policy">
      ${shownField(policy)}
      <div class="checks">
        ${check("managed", policy.managed, "Enforce this policy on every computer")}
        ${check("allowlist", policy.mode === "allowlist", "Only listed catalog servers may run")}
        ${check("allow_custom", policy.allow_custom, "Servers outside the catalog may run")}
      </div>
      ${Object.entries(LISTS).map(
        ([name, label]) =>
          html`<label>${label}<input name="${name}" value="${policy[name as keyof typeof LISTS].join(", ")}" placeholder="Catalog ids, separated by commas" autocomplete="off" /></label>`,
      )}
      <button>Save</button>
    </form>
  </section>`;
}

/**
 * Without messages there is no card, so a new workspace doesn't show an empty one.
 */
export function feedbackSection(db: Database, { tenantId }: Account): Html | "" {
  const messages = listFeedback(db, tenantId);
  if (messages.length === 0) return "";
  // Messages are free text; the html tag escapes them, so markup in a message appears as typed.
  return html`<section class="card">
    <h2>Feedback</h2>
    <ul class="rows">
      ${messages.map(({ name, message, created_at }) => html`<li><span class="pre">${message}</span><span class="muted small">${name}<br />${day(created_at)}</span></li>`)}
    </ul>
  </section>`;
}

/**
 * Name, action and subject are put together into a sentence, with the detail in brackets if there
 * is one: “Ada changed the modules (all on)”. Whoever writes an entry has to choose words that
 * read well in this order, such as “took back” and “an invitation”.
 */
export function auditSection(db: Database, { tenantId }: Account): Html | "" {
  const entries = listAudit(db, tenantId);
  if (entries.length === 0) return "";
  // Times have the hour as well as the day, unlike the other cards, since several entries may come
  // from the same day.
  return html`<section class="card">
    <h2>Audit log</h2>
    <ul class="rows">
      ${entries.map(
        ({ name, action, subject, detail, created_at }) =>
          html`<li><span>${name} ${action} ${subject}${detail ? html` <span class="muted">(${detail})</span>` : ""}</span><span class="muted small">${times.format(new Date(created_at))} UTC</span></li>`,
      )}
    </ul>
  </section>`;
}
