/** Everybody changes their own password; who forgot it sets a new one by a link that the owner has made. */
import { html } from "hono/html";
import type { App, Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { errorNote, type Html, noticePage, page } from "../shared/page.ts";
import { fieldsOf, newPassword, type PasswordSignIn, parseForm, showAgain } from "./forms.ts";
import { findPasswordLink, LINK_IS_OVER, setPassword } from "./passwords.ts";
import { requireSession, requireSignedIn, startSession } from "./session.ts";

/**
 * The limits of 8 and 200 characters match the newPassword schema, which checks them again on the
 * server.
 */
const newPasswordField = html`<label>New password
  <input name="new_password" type="password" autocomplete="new-password" required minlength="8" maxlength="200" />
</label>`;
const consequence = html`<p class="muted small">All other browsers and computers are signed out, and git needs a new API token.</p>`;

/**
 * The hidden address has no name, so it isn't sent with the form; it is there for password
 * managers. The handler takes the address from the session.
 */
const changePage = (email: string, error?: string): Html =>
  page(
    { title: "Change your password" },
    html`<h1>Change your password</h1>
      <form class="card" method="post" action="/auth/password">
        ${errorNote(error)}
        <input type="hidden" autocomplete="username" value="${email}" />
        <label>Present password
          <input name="password" type="password" autocomplete="current-password" required maxlength="200" autofocus />
        </label>
        ${newPasswordField} ${consequence}
        <button class="primary wide">Change password</button>
      </form>`,
  );

const linkPage = (email: string, link: string, error?: string): Html =>
  page(
    { title: "Choose a new password" },
    html`<h1>Choose a new password</h1>
      <p class="muted">For <strong>${email}</strong>.</p>
      <form class="card" method="post" action="/auth/new-password">
        ${errorNote(error)}
        <input type="hidden" name="link" value="${link}" />
        ${newPasswordField} ${consequence}
        <button class="primary wide">Set password</button>
      </form>`,
  );

export function mountPasswordPages(app: App, services: Services, checkPassword: PasswordSignIn): void {
  const { db, live } = services;
  // Must be registered before the two handlers below, since Hono runs matching handlers in the
  // order of registration and both read c.var.account.
  app.use("/auth/password", requireSession(db));
  app.get("/auth/password", (c) => c.html(changePage(c.var.account.email)));
  app.post("/auth/password", async (c) => {
    const form = await fieldsOf(c);
    const { account, sessionId } = c.var;
    try {
      // The new password is checked first, so one that is too short fails without counting as a
      // guess at the present one.
      const next = parseForm(newPassword, form.new_password);
      // The session's address comes after the spread and so replaces any `email` in the form: only
      // the password of the signed-in account can be tried here.
      await checkPassword(c, { ...form, email: account.email });
      await setPassword(services, account.id, next, {
        keptSignIn: sessionId,
        // setPassword calls this within its transaction, after the slow hashing, in which the
        // sign-in may have ended.
        requireAllowed: () => requireSignedIn(c, db),
      });
      // Comes after setPassword, so that the recheck finds the deleted tokens gone.
      live.recheckAll();
    } catch (error) {
      return showAgain(c, error, form, (state) => changePage(account.email, state.error));
    }
    return c.redirect("/dashboard");
  });

  // Opening the link only looks it up and doesn't use it up, so the page can be loaded again.
  app.get("/auth/new-password", (c) => {
    const link = c.req.query("link") ?? "";
    const account = findPasswordLink(db, link);
    return account
      ? c.html(linkPage(account.email, link))
      : c.html(noticePage("This link is over", LINK_IS_OVER), 410);
  });
  app.post("/auth/new-password", async (c) => {
    const form = await fieldsOf(c);
    const { link = "" } = form;
    const account = findPasswordLink(db, link);
    if (!account) return c.html(noticePage("This link is over", LINK_IS_OVER), 410);
    try {
      // Looks the link up once more inside the transaction. If two requests with one link both
      // pass the check above, the first to finish deletes it, and the second fails with 410
      // instead of setting another password.
      const requireAllowed = () => {
        if (!findPasswordLink(db, link)) throw failure(410, LINK_IS_OVER);
      };
      await setPassword(services, account.id, parseForm(newPassword, form.new_password), { requireAllowed });
      live.recheckAll();
    } catch (error) {
      return showAgain(c, error, form, (state) => linkPage(account.email, link, state.error));
    }
    // Has to follow setPassword, which names no sign-in to keep here and would delete the token of
    // a session started earlier.
    startSession(c, db, account);
    return c.redirect("/dashboard");
  });
}
