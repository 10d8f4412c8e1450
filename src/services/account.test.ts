/*
 * Checks how sign-ins are stored, replaced and tied to a server. The tests use the real account
 * module with `localStorage`, and switch servers by changing the shared `buildSettings` object. A
 * small fake shell records the tokens that are handed over.
 */
import { afterEach, expect, it } from "vitest";
import { buildSettings } from "../lib/buildSettings.ts";
import { accountFromLogin, claimAccount, controlPlaneToken, isSignedIn, signOut } from "./account.ts";

const shell = globalThis as { tarnwick?: unknown };
// Both are shared by the whole test file and would otherwise carry over into the next test.
afterEach(() => {
  buildSettings.accountServer = "";
  delete shell.tarnwick;
});

it("keeps nothing of an earlier sign-in and hands each token to the local service", () => {
  const tokens: unknown[] = [];
  shell.tarnwick = { orchestrator: { setModelAuth: async (token: unknown) => void tokens.push(token) } };
  const user = { email: "ada@example.org", name: "  Ada   King  Lovelace ", tenant_name: "Engines" };
  // Runs of spaces count as one: the first word becomes the first name and the rest are joined by
  // single spaces. Plan and role are the defaults, as the profile has neither.
  expect(accountFromLogin({ access_token: "a1", api_token: "api" }, user)).toMatchObject({
    firstName: "Ada",
    lastName: "King Lovelace",
    plan: "free",
    role: "Software Engineer",
    tenantName: "Engines",
  });
  // This profile has no tenant, so the patch sets it to undefined and `JSON.stringify` leaves the
  // key out.
  accountFromLogin({ access_token: "a2" }, { email: "ada@example.org" });
  expect(Object.keys(JSON.parse(localStorage.getItem("tarnwick.account") ?? ""))).not.toContain("tenantName");
  expect(isSignedIn()).toBe(true);
  signOut();
  expect(isSignedIn()).toBe(false);
  // The API token "api" wins over "a1", the second sign-in has only "a2", and signing out hands
  // over null.
  expect(tokens).toEqual(["api", "a2", null]);
  // A token alone is not enough: the email must not be empty either.
  accountFromLogin({ access_token: "a3" }, { email: "" });
  expect(isSignedIn()).toBe(false);
});

it("gives a token to the server that it came from, and to no other", () => {
  const tokenAt = (server: string) => {
    buildSettings.accountServer = server;
    claimAccount();
    return controlPlaneToken();
  };
  // As earlier versions have stored it.
  localStorage.setItem("tarnwick.account", JSON.stringify({ email: "ada@example.org", accessToken: "old" }));
  expect(tokenAt("https://team.example")).toBe("old");
  // The first call has tied the record to its server. Another server hides the account without
  // erasing it, so switching back finds "old" again.
  expect(tokenAt("")).toBeNull();
  expect(isSignedIn()).toBe(false);
  expect(tokenAt("https://team.example")).toBe("old");
  accountFromLogin({ access_token: "new" }, { email: "ada@example.org" });
  expect(tokenAt("https://evil.example")).toBeNull();

  // Its server hears that the sign-in has ended which another one takes the place of.
  accountFromLogin({ access_token: "next" }, { email: "ada@example.org" });
  // The server in use has changed by now, yet the ended token is noted with the server that issued
  // it.
  expect(JSON.parse(localStorage.getItem("tarnwick.endedSignIns") ?? "")).toContainEqual({
    token: "new",
    server: "https://team.example",
  });
});
