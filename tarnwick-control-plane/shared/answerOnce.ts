import { createHash } from "node:crypto";
import type { Context, Handler, MiddlewareHandler } from "hono";
import { tryGetContext } from "hono/context-storage";
import { REPEAT_HEADER } from "../../src/lib/repeatedRequests.ts";
import type { App, Sender, Services } from "../group.ts";
import type { Database, Migrations } from "./database.ts";
import { failure } from "./errors.ts";

/** A sender that isn't ours may name its requests otherwise. */
const ID_HEADERS = [REPEAT_HEADER, "webhook-id", "x-github-delivery"];
/** The form of a page has no headers: `site/forms.js` adds this field. */
const ID_FIELD = "request_id";
const READING = ["GET", "HEAD", "OPTIONS"];
const KEPT_MS = 24 * 3600_000;
/** Longer than a client repeats by itself. After that it is the user who tries again, and knows why. */
const TOLD_MS = 10_000;
/** Longer answers are files and lists, not what becomes of a change. */
const LONGEST = 100_000;

export const answerMigrations: Migrations = {
  group: "answers",
  steps: [
    `CREATE TABLE answers (
       request TEXT PRIMARY KEY,
       -- Sealed, for some hold a new secret. NULL: the change has begun.
       answer TEXT,
       at INTEGER NOT NULL
     );
     CREATE INDEX answers_by_time ON answers (at);`,
  ],
};

interface Answer {
  status: number;
  headers: [name: string, value: string][];
  body: string | null;
}

/** A change that may come again, from its arrival until it is answered. */
interface Repeatable {
  begin(): void;
  answer(reply: Response): void;
}
type Env = { Variables: Sender & { repeatable?: Repeatable | undefined } };

const nameInHeader = (c: Context): string | undefined =>
  ID_HEADERS.map((name) => c.req.header(name)).find(Boolean);

async function nameInForm(c: Context): Promise<string | undefined> {
  if (!c.req.header("content-type")?.startsWith("application/x-www-form-urlencoded")) return undefined;
  const name = (await c.req.formData()).get(ID_FIELD);
  return typeof name === "string" ? name : undefined;
}

/**
 * A change that is sent again, because its answer got lost, is made once, also when this process died meanwhile.
 * Whoever repeats it while it is still being made waits for the same answer.
 */
export const answerOnce = (services: Pick<Services, "db" | "vault">) => answerNamed(services, nameInHeader);

/** `answerOnce` for the forms of pages, which name themselves in a field. */
export const answerFormsOnce = (services: Pick<Services, "db" | "vault">) =>
  answerNamed(services, nameInForm);

function answerNamed(
  { db, vault }: Pick<Services, "db" | "vault">,
  nameOf: (c: Context) => string | undefined | Promise<string | undefined>,
): MiddlewareHandler<Env> {
  const running = new Map<string, Promise<Answer | undefined>>();
  const find = (request: string): Response | undefined => {
    const known = db.get<{ answer: string | null }>(
      "SELECT answer FROM answers WHERE request = ? AND at >= ?",
      request,
      Date.now() - KEPT_MS,
    );
    if (!known) return undefined;
    if (!known.answer) {
      db.run("UPDATE answers SET at = min(at, ?) WHERE request = ?", Date.now() - KEPT_MS + TOLD_MS, request);
      const detail =
        "This was interrupted, and may have been done. Look whether it is there before you try again.";
      throw failure(409, detail);
    }
    return toResponse(JSON.parse(vault.open(known.answer)) as Answer);
  };

  return async (c, next) => {
    const id = !READING.includes(c.req.method) && (await nameOf(c));
    if (!id) return next();
    const { method, path } = c.req;
    // Before a page knows its reader, the cookie says who sends this.
    const cookie = c.req.header("cookie");
    // The path may hold a secret.
    const request = createHash("sha256")
      .update(JSON.stringify([c.var.account?.id, method, path, id, ...(cookie ? [cookie] : [])]))
      .digest("base64url");
    while (running.has(request)) {
      const answer = await running.get(request);
      if (answer) return toResponse(answer);
    }
    const known = find(request);
    if (known) return known;

    const done = Promise.withResolvers<Answer | undefined>();
    running.set(request, done.promise);
    const readAnswer = noteBody(c);
    let given: Answer | undefined;
    let isBegun = false;
    let isAnswered = false;
    const isOpen = () => isBegun && !isAnswered;
    const repeatable: Repeatable = {
      begin() {
        isBegun = true;
        db.run("INSERT OR IGNORE INTO answers VALUES (?, NULL, ?)", request, Date.now());
      },
      answer(reply) {
        const answer = readAnswer(reply);
        if (!answer || answer.status >= 400 || (answer.body && answer.body.length > LONGEST)) return;
        const sealed = vault.seal(JSON.stringify(answer));
        db.run("INSERT OR REPLACE INTO answers VALUES (?, ?, ?)", request, sealed, Date.now());
        db.run("DELETE FROM answers WHERE at < ?", Date.now() - KEPT_MS);
        isAnswered = true;
      },
    };
    c.set("repeatable", repeatable);
    try {
      await next();
      given = readAnswer(c.res);
      if (isOpen()) db.transaction(() => repeatable.answer(c.res));
    } finally {
      c.set("repeatable", undefined);
      running.delete(request);
      done.resolve(given);
      // What was refused may be tried anew.
      if (isOpen()) db.run("DELETE FROM answers WHERE request = ?", request);
    }
  };
}

const toResponse = ({ body, ...init }: Answer) => new Response(body, init);

/** The text of a reply can only be waited for, and no transaction waits: so it is noted as it is made. */
function noteBody(c: Context): (reply: Response) => Answer | undefined {
  const { json, html } = c;
  let text: string | undefined;
  c.json = ((value: unknown, ...rest: []) => {
    text = JSON.stringify(value);
    return json(value, ...rest);
  }) as typeof json;
  c.html = (async (value: string | Promise<string>, ...rest: []) => {
    text = String(await value);
    return html(text, ...rest);
  }) as typeof html;
  return ({ status, headers, body: stream }) => {
    const body = stream ? text : null;
    return body === undefined ? undefined : { status, headers: [...headers], body };
  };
}

const current = () => tryGetContext<Env>()?.get("repeatable");

/** For what a request does after a wait, of which nothing can be taken back: its sender may be signed out by now. */
export function requireSender(): void {
  // Visitors and other services have no sign-in.
  const isSignedIn: Sender["isSignedIn"] | undefined = tryGetContext<Env>()?.get("isSignedIn");
  if (isSignedIn?.() === false) throw failure(401, "You were signed out meanwhile.");
}

/**
 * For a route that had to wait first: makes its change and its answer one transaction, and refuses it to a sender who
 * was signed out meanwhile.
 */
export const changeWhole = <Reply>(db: Database, change: () => Reply): Reply =>
  db.transaction(() => {
    requireSender();
    const reply = change();
    if (reply instanceof Response) current()?.answer(reply);
    return reply;
  });

/** Within the transaction of a change whose sender hears more later: what is said when it is sent again. */
export const keepAnswer = (reply: Response): void => current()?.answer(reply);

/**
 * Whatever a route does before it first waits is one transaction, which also holds its answer. What changes something
 * only later is noted as begun with its first change.
 */
export function makeChangesWhole(app: App, db: Database): void {
  db.beforeChange(() => current()?.begin());
  // Whoever reads needs no note of when that was.
  db.letLack(() => {
    const request = tryGetContext()?.req;
    return request !== undefined && READING.includes(request.method) && request.path.startsWith("/v1/");
  });
  const whole =
    (handler: Handler): Handler =>
    (c, next) =>
      changeWhole(db, () => handler(c, next));
  for (const method of ["post", "put", "patch", "delete"] as const) {
    const add = app[method] as (path: string, ...handlers: Handler[]) => App;
    const addWhole: typeof add = (path, ...handlers) =>
      add(path, ...handlers.slice(0, -1), ...handlers.slice(-1).map(whole));
    Object.assign(app, { [method]: addWhole });
  }
}
