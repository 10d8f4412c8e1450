import { expect, it } from "vitest";
import { redactEnv, wayOutOf, withoutProxyToSelf, withoutSecrets } from "./childEnv.ts";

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

it("goes by the value where the name tells nothing", () => {
  const secrets = {
    MYSQL_PWD: "x",
    NPM_CONFIG__AUTH: "x",
    BW_SESSION: "x",
    OP_SESSION_work: "x",
    DOCKER_AUTH_CONFIG: "{}",
    BUNDLE_RUBYGEMS__PKG__GITHUB__COM: "ada:ghp_0123456789abcdef",
    DATABASE_URL: "postgres://app:hunter2@db.example:5432/shop",
    MONGO: "mongodb://app:hunter2@one.example:1,two.example:2/shop",
    REDIS_URL: "rediss://:hunter2@cache.example",
    PIP_INDEX_URL: "https://hunter2@packages.example/simple",
    JDBC_URL: "jdbc:postgresql://db.example/shop?user=app&password=hunter2",
  };
  const kept = {
    PWD: "/home/me",
    XDG_SESSION_TYPE: "wayland",
    OLDPWD: "/home",
    SSH_AUTH_SOCK: "/run/agent",
    GIT_ASKPASS: "/usr/bin/ask",
    DEV_DATABASE: "postgres://postgres:postgres@localhost:5432/dev",
    HOMEPAGE: "http://localhost:3000/@me",
    ORIGIN: "ssh://git@github.com/a/b",
    https_proxy: "http://me:word@proxy.example:3128",
    GIT_CONFIG_VALUE_0: "https://me:word@git.example/",
  };
  expect(withoutSecrets({ ...secrets, ...kept })).toEqual(kept);
});

it.each([
  [{}, "localhost,127.0.0.1,::1"],
  [{ NO_PROXY: "corp.example,localhost" }, "corp.example,localhost,127.0.0.1,::1"],
  [{ no_proxy: "*" }, "*"],
])("with %o, no proxy gets what is meant for this computer", (env, names) => {
  expect(withoutProxyToSelf(env)).toEqual({ NO_PROXY: names, no_proxy: names });
});

it("programs learn how to reach the internet, and no secret", () => {
  const out = {
    HTTPS_PROXY: "http://proxy:3128",
    NODE_EXTRA_CA_CERTS: "/ca.pem",
    npm_config_registry: "https://npm.acme.example",
  };
  expect(wayOutOf({ ...out, API_KEY: "k", HOME: "/home/ada" })).toEqual(out);
});
