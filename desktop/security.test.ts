import { expect, test } from "vitest";
import { bundleFile } from "./appScheme.ts";
import { createResponsePolicy } from "./security.ts";

// The host plays no part in the path, and escapes are judged after decoding. "..%2fbundle-evil/x"
// leads to /bundle-evil/x, which begins with the letters /b yet lies outside the folder, so
// comparing prefixes without a separator would let it through.
test.each([
  ["app://bundle", "/b/index.html"],
  ["app://bundle/", "/b/index.html"],
  ["app://other/assets/a%20b.js", "/b/assets/a b.js"],
  ["app://bundle/%2e%2e%2f%2e%2e%2fetc/passwd", null],
  ["app://bundle/..%2fbundle-evil/x", null],
  ["app://bundle/%", null],
  ["app://bundle/a%00.html", null],
])("%s is %s", (url, file) => {
  expect(bundleFile("/b", url)).toBe(file);
});

const cloud = { controlPlaneBase: "https://api.tarnwick.test", webAppBase: "https://tarnwick.test" };
/**
 * Control plane and web app share one loopback origin here, so the port decides what is opened.
 */
const local = { controlPlaneBase: "http://127.0.0.1:8200", webAppBase: "http://127.0.0.1:8200" };
const orchestratorBase = "http://localhost:8088";

// With the local settings 8200 is opened and 8088 isn't, although the host is the same.
// Development opens other loopback ports such as 3000, but still not the orchestrator's 8088.
test.each([
  ["https://api.tarnwick.test/v1/chat", cloud, false, true],
  ["https://www.tarnwick.test/", cloud, false, true],
  ["https://evil.test/", cloud, false, false],
  ["http://localhost:8088/health", cloud, false, false],
  ["http://127.0.0.1:8200/v1/chat", local, false, true],
  ["http://127.0.0.1:8088/v1/workspace/tree", local, false, false],
  ["http://localhost:3000/", local, true, true],
  ["http://localhost:8088/v1/workspace/tree", local, true, false],
])("replies of %s with %o, development %s: opened %s", (url, settings, isDev, opened) => {
  const policy = createResponsePolicy({ settings, isDev, orchestratorBase });
  // The unusual capitals show that names are matched without regard to case. An opened reply loses
  // this header to the policy's own; any other reply keeps it untouched.
  const own: [string, string] = ["access-control-allow-Origin", "https://own.test"];
  const headers = policy({ url, mainFrame: false, headers: [["x-a", "1"], own] });
  const access = headers.filter(([name]) => /^access-control/i.test(name));
  if (!opened) expect(access).toEqual([own]);
  else {
    expect(access.map(([name]) => name).sort()).toEqual([
      "Access-Control-Allow-Headers",
      "Access-Control-Allow-Methods",
      "Access-Control-Allow-Origin",
      "Access-Control-Expose-Headers",
    ]);
    expect(new Map(access).get("Access-Control-Allow-Origin")).toBe("*");
  }
  expect(headers[0]).toEqual(["x-a", "1"]);
});

test("only the UI's document gets the shell's policy, in place of its own", () => {
  const policy = createResponsePolicy({ settings: local, isDev: false, orchestratorBase });
  const headers: [string, string][] = [["content-security-policy", "default-src *"]];
  // The old policy is removed and the new one appended, so it is the only header left.
  const [csp, ...others] = policy({ url: "app://bundle/index.html", mainFrame: true, headers });
  expect(others).toEqual([]);
  expect(csp?.[1]).toContain("img-src 'self' data: blob: https: http://127.0.0.1:8200;");
  expect(csp?.[1]).toContain("ws://127.0.0.1:*");
  // A script of the same scheme isn't the main frame's document and keeps its headers.
  expect(policy({ url: "app://bundle/a.js", mainFrame: false, headers })).toEqual(headers);
});
