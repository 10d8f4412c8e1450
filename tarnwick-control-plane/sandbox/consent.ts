/** Where programs can't be closed off, whoever owns the computer may let them run all the same. */
import { html } from "hono/html";
import { z } from "zod";
import { type Account, requireHost } from "../accounts/accounts.ts";
import type { App, Services } from "../group.ts";
import { servesOneUser } from "../settings.ts";
import { audit } from "../shared/audit.ts";
import { failure } from "../shared/errors.ts";
import type { Html } from "../shared/page.ts";
import { tenantSetting } from "../shared/tenantSettings.ts";
import { canClose, hasWalls } from "./walls.ts";

/**
 * Kept for each workspace. One that has never decided counts as not having allowed it.
 */
const consentOf = tenantSetting("open-sandboxes", z.object({ given: z.boolean().default(false) }));

/**
 * Only meant for when `canClose` has said no. If the walls are there on Linux all the same, what
 * remains is that ordinary programs may not use user namespaces.
 */
function remedy(): string {
  if (process.platform !== "linux") return "Run the control plane on Linux";
  return hasWalls()
    ? "Let ordinary programs use user namespaces (on Ubuntu: sudo sysctl kernel.apparmor_restrict_unprivileged_userns=0) and restart Tarnwick"
    : "Install bubblewrap (on Debian and Ubuntu: sudo apt install bubblewrap) and restart Tarnwick";
}

type ConsentServices = Pick<Services, "db" | "settings" | "address">;

/** For everything that opens a sandbox. */
export function requireSandbox({ db, settings, address }: ConsentServices, { tenantId }: Account): void {
  // Where programs can be closed off, consent isn't even looked at, so an old yes changes nothing.
  if (canClose()) return;
  const limits = "This computer can't keep the programs of cloud runs away from your files and network.";
  // Others would run their programs with the rights of whoever serves them.
  if (!servesOneUser(settings)) throw failure(409, `${limits} ${remedy()}.`);
  // Read anew at each call, so taking consent back holds from the next sandbox on.
  if (!consentOf.read(db, tenantId).given)
    throw failure(409, `${limits} ${remedy()}, or allow it as it is at ${address()}/dashboard.`);
}

/** Nothing where there is nothing to decide. */
export function consentSection({ db, settings }: ConsentServices, { tenantId }: Account): Html | "" {
  if (canClose() || !servesOneUser(settings)) return "";
  const { given } = consentOf.read(db, tenantId);
  // The hidden field carries the opposite of the present state: after a yes it is empty, and the
  // button takes the consent back.
  return html`<section class="card">
    <h2>Cloud runs</h2>
    <p>This computer can't keep the programs of cloud runs away from your files and network. ${remedy()} to change that.</p>
    <p class="muted">${
      given ? "You allow them all the same: they have your own rights." : "Until then, they don't start."
    }</p>
    <form method="post" action="/dashboard/open-sandboxes">
      <input type="hidden" name="given" value="${given ? "" : "yes"}" />
      <button>${given ? "Don't allow it any more" : "Allow it as it is"}</button>
    </form>
  </section>`;
}

export function mountConsent(app: App, { db }: Services): void {
  app.post("/dashboard/open-sandboxes", async (c) => {
    const { account } = c.var;
    // Comes before the form is read and anything is written, so an account turned down here
    // changes nothing.
    requireHost(db, account);
    // Any text that isn't empty means yes; an empty or absent field means no.
    const given = Boolean((await c.req.parseBody()).given);
    // Holds for the whole workspace, not just this account. While the settings serve more than one
    // user, `requireSandbox` refuses before it reads this.
    consentOf.write(db, account.tenantId, { given });
    audit(db, account, given ? "allowed" : "forbade", "cloud runs that aren't closed off");
    return c.redirect("/dashboard");
  });
}
