import { expect, it } from "vitest";
import { redactEnv, withoutProxyToSelf } from "./childEnv.ts";

it("leaves out what looks like a secret and keeps the rest", () => {
  const secrets = [
    ["my_api-key", "ApiKey", "DB_PASSWORD", "MYSQL_PASSWD", "SSH_PRIVATE_KEY", "GOOGLE_CREDENTIALS"],
    ["AWS_ACCESS_KEY_ID", "STRIPE_ACCOUNT", "TARNWICK_API_KEY", "TARNWICK_X_KEYS", "openai_org", "CSC_LINK"],
    ["APPLE_ID", "GITHUB_TOKEN", "CLIENT_SECRET"],
  ].flat();
  const kept = [
    "KEYBOARD",
    "GITHUB_USER",
    "TARNWICK_ORCH_BIN",
    "AWS_REGION",
    "APPLE_IDS",
    "MY_CSC_LINK",
    "PATH",
  ];
  const env = Object.fromEntries([...secrets, ...kept].map((name) => [name, "x"]));
  const redacted = redactEnv({ ...env, UNSET: undefined, TERM: "dumb" });
  expect(Object.keys(redacted).sort()).toEqual([...kept, "TERM"].sort());
  expect(redacted.TERM).toBe("xterm-256color");
});

it.each([
  [{}, "localhost,127.0.0.1,::1"],
  [{ NO_PROXY: "corp.example,localhost" }, "corp.example,localhost,127.0.0.1,::1"],
  [{ no_proxy: "*" }, "*"],
])("with %o, no proxy gets what is meant for this computer", (env, names) => {
  expect(withoutProxyToSelf(env)).toEqual({ NO_PROXY: names, no_proxy: names });
});
