/*
 * Tests the address rules directly on `assertFetchAllowed`, without a request, and the rest
 * through `guardedFetch` against real servers on loopback, which the rules permit. Redirects,
 * headers and unpacking are thus those of the platform's own `fetch`. Each call of `serve` gives a
 * separate origin, and its server ends with the test that started it.
 */
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { describe, expect, it, onTestFinished } from "vitest";
import { assertFetchAllowed, guardedFetch } from "./fetchGuard.ts";

async function serve(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free one, which can be read only once the server is listening.
  const server = createServer(listener).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => {
    // A connection that `fetch` keeps for reuse could otherwise hold the server open after the
    // test.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const LINK_LOCAL = "net:fetch blocked: link-local/metadata address";
const METADATA = "net:fetch blocked: cloud-metadata host";

describe("assertFetchAllowed", () => {
  it.each([
    ["http://169.254.169.254/latest", LINK_LOCAL],
    [`http://${169 * 2 ** 24 + 254 * 2 ** 16 + 169 * 256 + 254}/`, LINK_LOCAL],
    ["http://[::ffff:169.254.169.254]/", LINK_LOCAL],
    ["http://[fe80::1]/", LINK_LOCAL],
    ["http://metadata/", METADATA],
    ["http://Metadata.Google.Internal./computeMetadata", METADATA],
    ["ftp://example.com/", "net:fetch blocked: scheme ftp: not allowed"],
    ["no address", "net:fetch blocked: invalid URL"],
  ])("refuses %s", (url, message) => {
    expect(() => assertFetchAllowed(url)).toThrow(message);
  });

  it.each(["https://example.com/x", "http://127.0.0.1:8088/", "http://169.253.1.1/", "http://[::1]/"])(
    "allows %s",
    (url) => {
      expect(() => assertFetchAllowed(url)).not.toThrow();
    },
  );
});

describe("guardedFetch", () => {
  it("answers any status as a result", async () => {
    const base = await serve((_request, response) => {
      response.writeHead(404, "Not Here", { "X-Kind": "test" }).end("größe");
    });
    // Compares only the named fields, as the server adds headers of its own, such as the date.
    expect(await guardedFetch(base)).toMatchObject({
      ok: false,
      status: 404,
      statusText: "Not Here",
      headers: { "x-kind": "test" },
      body: "größe",
    });
  });

  it("refuses a redirect to a metadata address", async () => {
    const base = await serve((_request, response) => {
      response.writeHead(302, { location: "http://169.254.169.254/latest/meta-data" }).end();
    });
    // The first address is allowed, so the refusal comes from the check at the second hop, before
    // anything is sent there.
    await expect(guardedFetch(base)).rejects.toThrow(LINK_LOCAL);
  });

  it("follows redirects like a browser, without credentials to another origin", async () => {
    // Reports the request as it arrived; `JSON.stringify` leaves out headers that are undefined,
    // so a dropped one is missing from the expected objects.
    const echo: RequestListener = async (request, response) => {
      const body = (await request.toArray()).join("");
      const { authorization, "content-type": contentType } = request.headers;
      response.end(JSON.stringify({ method: request.method, authorization, contentType, body }));
    };
    // Another port on the same host is enough to make it another origin.
    const other = await serve(echo);
    const base = await serve((request, response) => {
      if (request.url === "/see-other") response.writeHead(303, { location: "/" }).end();
      else if (request.url === "/other") response.writeHead(307, { location: other }).end();
      else if (request.url === "/loop") response.writeHead(302, { location: "/loop" }).end();
      else echo(request, response);
    });
    const init = {
      method: "POST",
      body: "text",
      headers: { authorization: "Bearer x", "content-type": "a/b" },
    };
    const follow = async (path: string) => JSON.parse((await guardedFetch(base + path, init)).body);

    // 303 turns the POST into a GET, so the body and its content type go, while the authorization
    // stays within the origin.
    expect(await follow("/see-other")).toEqual({ method: "GET", authorization: "Bearer x", body: "" });
    // 307 keeps method, body and content type; only the authorization is dropped, because the
    // origin changes.
    expect(await follow("/other")).toEqual({ method: "POST", contentType: "a/b", body: "text" });
    // Twenty redirects are followed; the twenty-first answer that redirects raises the error.
    await expect(guardedFetch(`${base}/loop`)).rejects.toThrow("too many times");
  });

  it("stops reading a reply that unpacks without end", async () => {
    // Tiny when packed, but 60 MiB unpacked, above the limit of 50 MiB, which counts unpacked
    // bytes.
    const zeros = gzipSync(Buffer.alloc(60 * 1024 * 1024));
    const base = await serve((_request, response) => {
      response.writeHead(200, { "content-encoding": "gzip" }).end(zeros);
    });
    await expect(guardedFetch(base)).rejects.toThrow(/127\.0\.0\.1:\d+ is too large/);
  });

  it("names the reason when the server can't be reached", async () => {
    // `fetch` itself refuses port 1 as a blocked port, so the cause has no network code and its
    // message follows the colon. A refused connection would give the advice in CHECK_CONNECTION
    // after a full stop instead, which this pattern doesn't match.
    await expect(guardedFetch("http://127.0.0.1:1/")).rejects.toThrow(/127\.0\.0\.1:1: .+/);
  });
});
