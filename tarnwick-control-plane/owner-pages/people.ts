/** Titles, managers and vacation days, which HR enters. */
import { html } from "hono/html";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import { readNumber } from "../../src/lib/format/readNumber.ts";
import { isRecord } from "../../src/lib/isRecord.ts";
import { type Account, listMembers } from "../accounts/accounts.ts";
import type { App, Services, SignedIn } from "../group.ts";
import { type Profile, profileOf, saveProfile } from "../manage/hr/people.ts";
import { can, requireRole } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { joinChanges } from "../shared/joinChanges.ts";
import { errorNote, type Html } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { readShown, shownField } from "./shown.ts";

/** A profile that couldn't be saved as somebody else had changed it. */
export interface UnsavedProfile {
  /**
   * Id of the account whose profile was being edited; the section uses it to find the form to open
   * again.
   */
  person: string;
  /**
   * The profile as it is stored now, with the other person's change.
   */
  now: Profile;
  /**
   * What the sender entered, taken from the cause of the 409 error.
   */
  yours: Profile;
}

/**
 * Shows one folded form for each member, to those with the HR right; others get an empty string,
 * which adds nothing to the page. With `unsaved`, the form of that one person comes back open,
 * with a note and the entries that weren't stored.
 */
export function peopleSection(db: Database, account: Account, unsaved?: UnsavedProfile): Html | "" {
  if (!can(db, account, "hr")) return "";
  const members = listMembers(db, account.tenantId);
  // Empty parts are dropped before joining. Somebody in Sales without title, location or manager
  // and with 25 days reads “Sales · manager: nobody · 25 vacation days”.
  const inWords = ({ title, department, location, manager_id, vacation_days }: Profile) => {
    const manager = members.find(({ id }) => id === manager_id)?.name ?? "nobody";
    return [title, department, location, `manager: ${manager}`, `${vacation_days} vacation days`]
      .filter(Boolean)
      .join(" · ");
  };
  const person = ({ id, name }: Account) => {
    const mine = unsaved?.person === id ? unsaved : undefined;
    // The stored state goes into the hidden field while the inputs below show the sender's
    // entries. A second save is then compared with the newest state, so the change that caused the
    // conflict doesn't cause it again.
    const read = mine?.now ?? profileOf(db, id);
    const { title, department, location, manager_id, vacation_days } = mine?.yours ?? read;
    const field = (name: string, label: string, value: string) =>
      html`<label>${label} <input name="${name}" value="${value}" maxlength="200" autocomplete="off" /></label>`;
    // A stored manager who isn't among the members any more shows as an empty field.
    const manager = members.find((member) => member.id === manager_id);
    return html`<details class="below" ${mine ? "open" : ""}>
      <summary ${mine ? "autofocus" : ""}>${name}${title && html` <span class="muted">${title}</span>`}</summary>
      ${errorNote(mine && `Somebody else has saved this meanwhile: ${inWords(read)}. What you entered replaces it when you save again.`)}
      <form method="post" action="/dashboard/people">
        <input type="hidden" name="person" value="${id}" />
        ${shownField(read)}
        ${field("title", "Job title", title)} ${field("department", "Department", department)}
        ${field("location", "Location", location)}
        <label>Manager <input name="manager" list="members" placeholder="Nobody" value="${manager ? nameWithAddress(manager) : ""}" autocomplete="off" /></label>
        <label>Vacation days a year <input name="vacation_days" inputmode="decimal" value="${vacation_days}" required /></label>
        <button>Save</button>
      </form>
    </details>`;
  };
  return html`<section class="card">
    <h2>People</h2>
    <p class="muted">For the directory and for time off, which managers approve.</p>
    <datalist id="members">${members.map((member) => html`<option value="${nameWithAddress(member)}"></option>`)}</datalist>
    ${members.map(person)}
  </section>`;
}

/** Two people may have the same name. One list of them serves all forms: one in each would make a page of megabytes. */
const nameWithAddress = ({ name, email }: Account) => `${name} <${email}>`;

/**
 * Takes the id, the e-mail or the whole “name <e-mail>” that the list offers, each compared
 * exactly after trimming. Blank text means no manager and gives null; text that fits nobody is a
 * 422, so that a typing error doesn't silently remove the manager.
 */
function findManager(db: Database, { tenantId }: Account, text: string): string | null {
  if (!text.trim()) return null;
  const found = listMembers(db, tenantId).find((member) =>
    [member.id, member.email, nameWithAddress(member)].includes(text.trim()),
  );
  if (!found) throw failure(422, `“${text}” is nobody of this workspace. Choose the manager from the list.`);
  return found.id;
}

/**
 * Trimmed before it is measured, so spaces around the text don't count towards the 200. A missing
 * field becomes an empty string.
 */
const text = z.string().trim().max(200, "The text is too long.").default("");
/**
 * What the form sends, all of it text. The days are turned into a number first and then checked: 0
 * and 366 are still accepted, 367 is not. `read` may be missing; the join then gets undefined as
 * its starting point.
 */
const profile = z.object({
  person: z.string(),
  /** The profile as the page showed it. */
  read: z
    .string()
    .transform((text) => readShown(z.custom<Profile>(isRecord), text))
    .optional(),
  title: text,
  department: text,
  location: text,
  manager: z.string().default(""),
  vacation_days: z
    .string()
    .transform((days) => readNumber(days, false))
    .pipe(z.number("Enter the vacation days as a number.").min(0).max(366)),
});

/** `render`: the whole page, for whoever has to save again. */
export const mountPeople = (
  app: App,
  { db }: Services,
  render: (signedIn: SignedIn, unsaved: UnsavedProfile) => Promise<Html>,
) =>
  app.post("/dashboard/people", valid("form", profile), async (c) => {
    const { account } = c.var;
    // What remains in `fields` has the names of the profile's own fields; the manager comes as
    // text and is replaced by an id below.
    const { person, read, manager, ...fields } = c.req.valid("form");
    // Before the manager is looked up, as that answer would tell whether somebody belongs to the
    // workspace.
    requireRole(db, account, "hr");
    const sent = { ...fields, manager_id: findManager(db, account, manager) };
    const now = profileOf(db, person);
    try {
      // Three states meet here: what the page showed, what is stored now and what was sent. If
      // they can't be joined, the error is thrown before saveProfile is called, and nothing is
      // written.
      saveProfile(db, account, person, joinChanges(read, now, sent));
    } catch (error) {
      // A conflict alone leads to the page being shown again; other errors, such as a missing
      // right, go on to the general handling.
      if (!(error instanceof HTTPException && error.status === 409)) throw error;
      const { yours } = error.cause as UnsavedProfile;
      // Answers with the whole page instead of a redirect, since a redirect would lose what was
      // entered. The status stays 409, so the answer doesn't pass for a save.
      return c.html(await render(c.var, { person, now, yours }), 409);
    }
    const name = listMembers(db, account.tenantId).find(({ id }) => id === person)?.name;
    audit(db, account, "changed", `the profile of ${name}`);
    return c.redirect("/dashboard");
  });
