/** An MCP server on the web that wants a sign-in, together with the provider of that sign-in, for tests. */

import { createHash, randomUUID } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { listen } from "../../system/testing/listen.ts";

async function bodyOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString();
}

async function answerMcp(
  request: IncomingMessage,
  response: import("node:http").ServerResponse,
  body: string,
): Promise<void> {
  // Each request gets a server and transport of its own: without a session id generator nothing is
  // kept between requests.
  const server = new McpServer({ name: "web", version: "1" });
  server.registerTool("ping", {}, () => ({ content: [{ type: "text", text: "pong" }] }));
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await server.connect(transport as Parameters<typeof server.connect>[0]);
  // The caller has already read the request to its end, so the transport can't read it again and
  // gets the parsed body instead.
  await transport.handleRequest(request, response, request.method === "POST" ? JSON.parse(body) : undefined);
}

interface SignInProvider {
  url: string;
  /** Nobody is signed in any more. */
  revoke(): void;
  /** Sign-ins have to be renewed, each with a token that counts once. */
  expire(): void;
  stop(): void;
}

/**
 * Ways to be more awkward than usual; by default all are off.
 */
interface Habits {
  /** It fails at sign-ins that it doesn't know, instead of refusing them. */
  failsAtUnknown?: boolean;
  /** Without this permission no tool can be called. */
  callsNeed?: string;
  /** Only a refused request tells where the sign-in is. */
  tellsOnlyPosts?: boolean;
}

/**
 * The way of a sign-in: /mcp refuses and points to /about, which names this same server as the
 * provider. Its metadata lead to /register, if that is offered, then to /authorize for a code and
 * to /token, which trades the code for a token that /mcp accepts.
 */
export async function startSignInProvider(
  canRegister: boolean,
  { failsAtUnknown, callsNeed = "", tellsOnlyPosts }: Habits = {},
): Promise<SignInProvider> {
  // Known only once the server listens; the handler reads it at each request, by which time it is
  // set.
  let base = "";
  const codes = new Map<string, { challenge: string; scope: string }>();
  /** With what they permit. */
  const tokens = new Map<string, string>();
  // Refresh tokens that haven't been used yet.
  const renewals = new Set<string>();
  let redirects: string[] = [];
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? "/", base);
    const json = (value: object, status = 200) => {
      response.writeHead(status, { "content-type": "application/json" });
      response.end(JSON.stringify(value));
    };
    if (url.pathname === "/mcp") {
      const { authorization = "" } = request.headers;
      const body = await bodyOf(request);
      // The keys contain the word "Bearer", so the header is looked up as it came. A missing
      // header becomes "", which is no key. The scope may itself be "", and such a sign-in still
      // counts, hence the comparison with undefined below.
      const scope = tokens.get(authorization);
      const place = `resource_metadata="${base}/about"`;
      if (scope === undefined) {
        const isTold = !tellsOnlyPosts || request.method === "POST";
        // Only a request that brings an unknown sign-in can get the 500; one without any gets 401
        // in either case.
        const status = authorization && failsAtUnknown ? 500 : 401;
        response.writeHead(status, isTold ? { "www-authenticate": `Bearer ${place}` } : {}).end();
      } else if (body.includes("tools/call") && !scope.includes(callsNeed)) {
        // With callsNeed "write", a token for "read" gets here and is told to ask for "read
        // write". With the default "" this is never reached, as every string includes the empty
        // one.
        const wanted = `Bearer error="insufficient_scope", scope="read ${callsNeed}", ${place}`;
        response.writeHead(403, { "www-authenticate": wanted }).end();
      } else await answerMcp(request, response, body);
    } else if (url.pathname === "/about") {
      json({ resource: `${base}/mcp`, authorization_servers: [base], scopes_supported: ["read"] });
    } else if (url.pathname === "/.well-known/oauth-authorization-server") {
      json({
        issuer: base,
        authorization_endpoint: `${base}/authorize`,
        token_endpoint: `${base}/token`,
        response_types_supported: ["code"],
        code_challenge_methods_supported: ["S256"],
        ...(canRegister && { registration_endpoint: `${base}/register` }),
      });
    } else if (url.pathname === "/register") {
      const client = JSON.parse(await bodyOf(request)) as { redirect_uris: string[] };
      // Each registration replaces the redirects of the one before.
      redirects = client.redirect_uris;
      json({ ...client, client_id: "client" }, 201);
    } else if (url.pathname === "/authorize") {
      // The user agrees at once.
      const code = randomUUID();
      codes.set(code, {
        challenge: url.searchParams.get("code_challenge") ?? "",
        scope: url.searchParams.get("scope") ?? "",
      });
      const back = new URL(url.searchParams.get("redirect_uri") ?? "");
      // Without registration there is no list to compare with, so any redirect is taken.
      if (canRegister && !redirects.includes(back.href)) return json({ error: "invalid_request" }, 400);
      back.searchParams.set("code", code);
      back.searchParams.set("state", url.searchParams.get("state") ?? "");
      response.writeHead(302, { location: back.href });
      response.end();
    } else if (url.pathname === "/token") {
      const form = new URLSearchParams(await bodyOf(request));
      // The code was handed out for a challenge, and only the verifier whose SHA-256 hash in
      // base64url gives that challenge can redeem it.
      const challenge = createHash("sha256")
        .update(form.get("code_verifier") ?? "")
        .digest("base64url");
      // Deleting tests and uses up the refresh token in one step. A second try with it gets false
      // here and, bringing no code, ends in invalid_grant.
      const isRenewal = renewals.delete(form.get("refresh_token") ?? "");
      const code = codes.get(form.get("code") ?? "");
      if (!isRenewal && code?.challenge !== challenge) return json({ error: "invalid_grant" }, 400);
      const [token, again] = [randomUUID(), `again-${randomUUID()}`];
      // A renewal brings no code, so its token is stored with an empty scope.
      tokens.set(`Bearer ${token}`, code?.scope ?? "");
      renewals.add(again);
      json({ access_token: token, token_type: "bearer", refresh_token: again });
    } else json({}, 404);
  });
  const { url, close: stop } = await listen(server);
  base = url;
  return {
    url: `${base}/mcp`,
    revoke() {
      // With the renewals gone too, only a new pass through /authorize helps, whereas expire
      // leaves them valid.
      tokens.clear();
      renewals.clear();
    },
    expire: () => tokens.clear(),
    stop,
  };
}
