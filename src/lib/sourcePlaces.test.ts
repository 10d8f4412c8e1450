/*
 * Compiles a small script with its source map, serves it from a local HTTP server in several
 * forms, and checks that places in a trace lead back to the typed source. The map is inline, in a
 * file beside the script, or one section of a joined map. Stubs for the page's globals report
 * which addresses were loaded as scripts. Places that can't be traced have to come back unchanged.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { transformWithOxc } from "vite";
import { expect, onTestFinished, test, vi } from "vitest";
import { sourcePlaces } from "./sourcePlaces.ts";

const SOURCE = `enum Light {
  On = 1,
  Off,
}

export function fail(): never {
  throw new Error(\`\${Light.Off}\`);
}
`;

test("a trace names the places in the files that somebody has written", async () => {
  const { code, map } = await transformWithOxc(SOURCE, "lamp.ts", { sourcemap: true });
  const inside = `data:application/json;base64,${Buffer.from(JSON.stringify(map)).toString("base64")}`;
  const made = `${code}//# sourceMappingURL=${inside}\n`;
  const served: Record<string, string> = {
    "/src/lamp.ts?t=1": made,
    "/built.js": made.replace(inside, "maps/built.js.map"),
    "/maps/built.js.map": JSON.stringify(map),
    "/plain.js": "throw 1",
    "/joined.js": `const a = 1;\n${made.replace(inside, "joined.js.map")}`,
    "/joined.js.map": JSON.stringify({
      sections: [
        { offset: { line: 0, column: 0 }, map: { sources: ["a.ts"], mappings: "AAAA" } },
        { offset: { line: 1, column: 0 }, map },
      ],
    }),
  };
  const asked: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    response.end(served[url]);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  // `site` is only declared below; that works because the records are first taken when a trace is
  // looked up.
  const load = (path: string) => ({
    name: site + path,
    initiatorType: path === "/page" ? "iframe" : "script",
  });
  class Loads {
    observe() {}
    takeRecords = () => ["/page", "/gone.js", ...Object.keys(served)].map(load);
  }
  vi.stubGlobal("PerformanceObserver", Loads);
  vi.stubGlobal("window", globalThis);
  onTestFinished(() => void vi.unstubAllGlobals());

  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The number of pieces is the line, counted from 1, and the last piece's length plus one is the
  // column.
  const before = made.slice(0, made.indexOf("new Error")).split("\n");
  const place = `${before.length}:${(before.at(-1) ?? "").length + 1}`;
  expect(place).not.toBe("7:9");
  const trace = (built: string, typed: string) =>
    `Error: 2\n    at fail (${typed})\n    at ${built}\n    at ${site}/plain.js:1:1\n    at ${site}/gone.js:2:2`;
  expect(await sourcePlaces()(trace(`${site}/built.js:${place}`, `${site}/src/lamp.ts?t=1:${place}`))).toBe(
    trace(`${site}/lamp.ts:7:9`, `${site}/src/lamp.ts:7:9`),
  );
  const [line, column] = place.split(":").map(Number) as [number, number];
  expect(await sourcePlaces()(`${site}/joined.js:${line + 1}:${column}`)).toBe(`${site}/lamp.ts:7:9`);
  expect(await sourcePlaces()("no place")).toBe("no place");
  // The page was loaded as an iframe and the order address never, so neither counts as a script
  // and neither may be fetched again.
  const inPages = `Error: 2\n    at ${site}/page:1:1\n    at ${site}/order?lamps=5:3:1`;
  expect(await sourcePlaces()(inPages)).toBe(inPages);
  expect(asked.filter((url) => /page|order/.test(url))).toEqual([]);
});
