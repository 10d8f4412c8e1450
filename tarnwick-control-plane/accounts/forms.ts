/** What people enter on the pages for signing in, and how they get it back when something is wrong with it. */
import type { Context } from "hono";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { createGuessLimit } from "../shared/guessLimit.ts";
import type { Html } from "../shared/page.ts";
import { visitorAddress } from "../shared/visitorAddress.ts";
import type { Account } from "./accounts.ts";
import type { FormState } from "./pages.ts";
import { checkPassword } from "./passwords.ts";

const NO_EMAIL = "Enter an e-mail address.";
export const email = z.string(NO_EMAIL).trim().toLowerCase().pipe(z.email(NO_EMAIL));
const password = z.string().min(1, "Enter a password.").max(200);
const credentials = z.object({ email, password });
export const newPassword = z.string().min(8, "Choose a password of at least 8 characters.").max(200);
export const newAccount = z.object({
  name: z.string().trim().min(1, "Enter your name.").max(80),
  email,
  password: newPassword,
});

type Fields = Record<string, string>;

export const fieldsOf = async (c: Context) => (await c.req.parseBody()) as Fields;

export function parseForm<T>(schema: z.ZodType<T>, form: unknown): T {
  const result = schema.safeParse(form);
  if (!result.success) throw failure(422, result.error.issues[0]?.message ?? "Check the form.");
  return result.data;
}

/** Shows the same form again with what went wrong; other failures go on. */
export function showAgain(c: Context, error: unknown, form: Fields, render: (state: FormState) => Html) {
  if (!(error instanceof HTTPException)) throw error;
  return c.html(render({ error: error.message, email: form.email, name: form.name }), error.status);
}

export type PasswordSignIn = (c: Context, form: Fields) => Promise<Account>;

export function passwordSignIn({ db, settings }: Pick<Services, "db" | "settings">): PasswordSignIn {
  const limit = createGuessLimit(10);
  /** For one account, from all places together where nobody has signed in to it since the start. */
  const strangers = createGuessLimit(50);
  const known = new Set<string>();
  return async (c, form) => {
    const { email, password } = parseForm(credentials, form);
    // By both: whoever guesses shuts neither the account's owner out nor those who come from the same place.
    const key = `${visitorAddress(c, settings)} ${email}`;
    limit.attempt(key);
    if (!known.has(key)) strangers.attempt(email);
    const account = await checkPassword(db, email, password);
    if (!account)
      throw failure(
        403,
        "The e-mail address or the password is wrong. If you forgot it, the owner of your workspace can make you a link for a new one.",
      );
    limit.succeeded(key);
    known.add(key);
    return account;
  };
}
