import type { HttpBindings } from "@hono/node-server";
import type { Context, MiddlewareHandler } from "hono";
import { deleteCookie, getCookie, setCookie } from "hono/cookie";
import type { Sender, SignedIn } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { watchRight } from "../shared/watchRight.ts";
import type { Account } from "./accounts.ts";
import { findSignIn, isSignedIn, issueToken, revokeToken, type SignIn } from "./tokens.ts";

/**
 * For the API: the token of a signed-in computer. Only with one is the body received; the token must still count when
 * all of it is there.
 */
export const requireToken =
  (db: Database, receive: MiddlewareHandler): MiddlewareHandler<{ Variables: Sender }> =>
  async (c, next) => {
    const look = () => {
      const token = /^Bearer +(\S+)$/i.exec(c.req.header("authorization") ?? "")?.[1];
      const signIn = token && findSignIn(db, token, ["access", "api"]);
      if (!signIn) throw failure(401, "Sign in to Tarnwick to use this.");
      return signIn;
    };
    let signIn = look();
    if (c.req.raw.body) {
      await receive(c, async () => {});
      signIn = look();
    }
    setSignedIn(c, db, signIn);
    await next();
    // Asking for the body makes a stream of it, which costs as much as all else about a long answer.
    if (c.res.headers.get("content-type")?.startsWith("text/event-stream") && c.res.body)
      c.res = new Response(endWithSignIn(c.res.body, db, signIn), c.res);
  };

function setSignedIn(c: Context<{ Variables: Sender }>, db: Database, { account, grantId }: SignIn): void {
  c.set("account", account);
  c.set("sessionId", grantId);
  c.set("isSignedIn", () => isSignedIn(db, account.id, grantId));
}

/** A reply that goes on for long says nothing more to somebody who was signed out meanwhile. */
const endWithSignIn = (body: ReadableStream<Uint8Array>, db: Database, { account, grantId }: SignIn) =>
  body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        if (isSignedIn(db, account.id, grantId)) controller.enqueue(piece);
        else controller.terminate();
      },
    }),
  );

/** For what is done after a long wait, such as for a model's answer: aborted when the sender has gone or was signed out. */
export function whileSignedIn(c: Context<{ Variables: Sender }>, db: Database): AbortSignal {
  const { account, sessionId } = c.var;
  const ended = new AbortController();
  const right = watchRight(
    () => isSignedIn(db, account.id, sessionId),
    () => ended.abort(failure(401, "You were signed out meanwhile.")),
  );
  (c.env as HttpBindings).outgoing.once("close", right.stop);
  return AbortSignal.any([c.req.raw.signal, ended.signal]);
}

/** For what is done after a wait. */
export function requireSignedIn({ var: { account, sessionId } }: { var: SignedIn }, db: Database): void {
  if (!isSignedIn(db, account.id, sessionId)) throw failure(401, "You were signed out meanwhile.");
}

/** For what is saved after others were asked: the sign-in may have ended before they answered. */
export async function stillSignedIn<T>(c: { var: SignedIn }, db: Database, answer: Promise<T>): Promise<T> {
  const given = await answer;
  requireSignedIn(c, db);
  return given;
}

const COOKIE = "tarnwick_session";
const LIFETIME_S = 30 * 24 * 3600;

/** "Chrome on Mac", for lists in which people recognise their own devices. */
export function deviceName(userAgent: string | undefined): string {
  const find = (names: [RegExp, string][], none: string) =>
    names.find(([pattern]) => pattern.test(userAgent ?? ""))?.[1] ?? none;
  const browser = find(
    [
      [/Edg\//, "Edge"],
      [/Firefox\//, "Firefox"],
      [/Chrome\//, "Chrome"],
      [/Safari\//, "Safari"],
    ],
    "Browser",
  );
  return `${browser} on ${systemName(userAgent)}`;
}

export function systemName(userAgent: string | undefined): string {
  const systems: [RegExp, string][] = [
    [/iPhone/, "iPhone"],
    [/iPad/, "iPad"],
    [/Android/, "Android"],
    [/Mac/, "Mac"],
    [/Windows/, "Windows"],
    [/Linux/, "Linux"],
  ];
  return systems.find(([pattern]) => pattern.test(userAgent ?? ""))?.[1] ?? "an unknown system";
}

export function startSession(c: Context, db: Database, account: Account): void {
  endSession(c, db);
  const token = issueToken(db, {
    accountId: account.id,
    kind: "web",
    grantId: newId("grant"),
    label: deviceName(c.req.header("user-agent")),
    lifetimeMs: LIFETIME_S * 1000,
  });
  setCookie(c, COOKIE, token, {
    path: "/",
    httpOnly: true,
    sameSite: "Lax",
    // Behind a proxy, the request itself comes without encryption.
    secure: c.req.header("x-forwarded-proto") === "https" || new URL(c.req.url).protocol === "https:",
    maxAge: LIFETIME_S,
  });
}

export function endSession(c: Context, db: Database): void {
  const token = getCookie(c, COOKIE);
  if (!token) return;
  revokeToken(db, token);
  deleteCookie(c, COOKIE, { path: "/" });
}

export function findSession(c: Context, db: Database): SignIn | null {
  const token = getCookie(c, COOKIE);
  return token ? findSignIn(db, token, ["web"]) : null;
}

/**
 * For pages: sends a browser without a session to the sign-in page and back. Here the body of a request has been
 * received before.
 */
export const requireSession =
  (db: Database): MiddlewareHandler<{ Variables: Sender }> =>
  async (c, next) => {
    const session = findSession(c, db);
    if (!session) {
      if (c.req.method !== "GET" || !c.req.header("accept")?.includes("text/html")) {
        throw failure(401, "Your session has ended. Reload the page and sign in again.");
      }
      const { pathname, search } = new URL(c.req.url);
      return c.redirect(`/auth/sign-in?next=${encodeURIComponent(pathname + search)}`);
    }
    setSignedIn(c, db, session);
    await next();
  };
