/*
 * Renders the pages for signing in, signing up and connecting a computer, as pure functions of
 * their arguments: they read no database and no request. The routes decide which page is due and
 * pass in what it shows. After a failed attempt they render the same page with a FormState, so
 * that the message and the harmless fields come back. Hidden inputs carry the code, the invitation
 * and the next address from one request to the following one. Text put into the html templates is
 * escaped, while nested html pieces are inserted as markup.
 */
import { html } from "hono/html";
import { errorNote, type Html, page } from "../shared/page.ts";
import type { Account } from "./accounts.ts";

/**
 * What a form gets back after a failure. The password isn't among it, so it has to be typed again.
 */
export interface FormState {
  error?: string;
  email?: string;
  name?: string;
}

/** `invitedEmail`: whoever was invited joins with the address that the owner knows them by. */
const credentialFields = (
  creating: boolean,
  { email = "", name = "" }: FormState,
  invitedEmail?: string | null,
): Html => html`
  ${creating ? html`<label>Name <input name="name" autocomplete="name" value="${name}" required maxlength="80" autofocus /></label>` : ""}
  <label>E-mail <input name="email" type="email" autocomplete="username" value="${invitedEmail ?? email}" required maxlength="200" ${invitedEmail ? "readonly" : ""} ${creating ? "" : "autofocus"} /></label>
  <label>Password
    <input name="password" type="password" autocomplete="${creating ? "new-password" : "current-password"}" required maxlength="200" ${creating ? html`minlength="8"` : ""} />
  </label>`;

const firstAccountField = html`<label>Code
  <input name="first_account_code" required autocapitalize="characters" autocomplete="off" spellcheck="false" placeholder="XXXX-XXXX" />
</label>
<p class="muted small">This account will own the server. The code stands where the server was started.</p>`;

const codeBlock = (code: string): Html => html`<p class="code" aria-label="Sign-in code">${code}</p>`;

/**
 * The form uses GET, so a typed code arrives at /auth/device as the query parameter `code`, just
 * as it does when somebody follows a link with the code in it.
 */
export const codeEntryPage = (error?: string): Html =>
  page(
    { title: "Connect Tarnwick" },
    html`<h1>Enter your sign-in code</h1>
      <p class="muted">Tarnwick shows the code while it waits for you.</p>
      <form class="card" method="get" action="/auth/device">
        ${errorNote(error)}
        <label>Code <input name="code" required autofocus autocapitalize="characters" autocomplete="off" spellcheck="false" placeholder="XXXX-XXXX" /></label>
        <button class="primary wide">Continue</button>
      </form>`,
  );

/** One form: who isn't signed in yet does that and approves the computer in the same step. */
export function approvalPage(
  code: string,
  account: Account | null,
  { isFirst, isServer }: { isFirst: boolean; isServer: boolean },
  state: FormState = {},
): Html {
  const title = isFirst ? "Create your account" : "Sign in to Tarnwick";
  // The first account comes before a session here: with isFirst set, the button speaks of creating
  // an account.
  const button = isFirst
    ? "Create account and continue"
    : account
      ? "Connect this computer"
      : "Sign in and connect";
  // Refusing and switching have a form of their own, because the required name, e-mail and
  // password fields of the first form would keep the browser from sending it empty. Both forms
  // repeat the code, and the pressed button's value tells the handler what was decided.
  return page(
    { title },
    html`<h1>${title}</h1>
      <p class="muted">Continue only if Tarnwick on your computer shows the same code.</p>
      ${codeBlock(code)}
      <form class="card" method="post" action="/auth/device">
        ${errorNote(state.error)}
        <input type="hidden" name="code" value="${code}" />
        ${
          account
            ? html`<p>Signed in as <strong>${account.email}</strong></p>`
            : html`${credentialFields(isFirst, state)}
                ${isFirst && isServer ? firstAccountField : ""}
                ${isFirst && !isServer ? html`<p class="muted small">The account is kept by your own Tarnwick alone, with a hashed password.</p>` : ""}`
        }
        <button class="primary wide" name="decision" value="approve">${button}</button>
      </form>
      <form method="post" action="/auth/device" class="actions below">
        <input type="hidden" name="code" value="${code}" />
        <button name="decision" value="refuse">The code differs</button>
        ${account ? html`<button name="decision" value="switch">Use another account</button>` : ""}
      </form>`,
  );
}

export const signInPage = (next: string, state: FormState = {}): Html =>
  page(
    { title: "Sign in" },
    html`<h1>Sign in</h1>
      <form class="card" method="post" action="/auth/sign-in">
        ${errorNote(state.error)}
        <input type="hidden" name="next" value="${next}" />
        ${credentialFields(false, state)}
        <button class="primary wide">Sign in</button>
      </form>`,
  );

/**
 * Serves invited people and founders alike. With `invited`, the heading names the workspace and
 * its address fills a read-only field; if that address is null, the field stays open for typing.
 */
export const signUpPage = (
  options: {
    invitation: string;
    invited?: { workspace: string; email: string | null } | undefined;
    next: string;
    /**
     * Adds the field for the code of the first account, which the sign-up handler checks before it
     * reads the other fields.
     */
    needsCode: boolean;
  },
  state: FormState = {},
): Html =>
  page(
    { title: "Create your account" },
    html`<h1>${options.invited ? `Join ${options.invited.workspace}` : "Create your account"}</h1>
      <form class="card" method="post" action="/auth/sign-up">
        ${errorNote(state.error)}
        <input type="hidden" name="invitation" value="${options.invitation}" />
        <input type="hidden" name="next" value="${options.next}" />
        ${credentialFields(true, state, options.invited?.email)} ${options.needsCode ? firstAccountField : ""}
        <button class="primary wide">Create account</button>
      </form>`,
  );
