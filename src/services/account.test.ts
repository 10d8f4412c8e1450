// @vitest-environment jsdom
import { afterEach, expect, it } from "vitest";
import { accountFromLogin, isSignedIn, signOut } from "./account.ts";

const shell = globalThis as { tarnwick?: unknown };
afterEach(() => {
  delete shell.tarnwick;
});

it("keeps nothing of an earlier sign-in and hands each token to the local service", () => {
  const tokens: unknown[] = [];
  shell.tarnwick = { orchestrator: { setModelAuth: async (token: unknown) => void tokens.push(token) } };
  const user = { email: "ada@example.org", name: "  Ada   King  Lovelace ", tenant_name: "Engines" };
  expect(accountFromLogin({ access_token: "a1", api_token: "api" }, user)).toMatchObject({
    firstName: "Ada",
    lastName: "King Lovelace",
    plan: "free",
    role: "Software Engineer",
    tenantName: "Engines",
  });
  accountFromLogin({ access_token: "a2" }, { email: "ada@example.org" });
  expect(Object.keys(JSON.parse(localStorage.getItem("tarnwick.account") ?? ""))).not.toContain("tenantName");
  expect(isSignedIn()).toBe(true);
  signOut();
  expect(isSignedIn()).toBe(false);
  expect(tokens).toEqual(["api", "a2", null]);
  accountFromLogin({ access_token: "a3" }, { email: "" });
  expect(isSignedIn()).toBe(false);
});
