/** A GitHub on this computer: the part of its API that is used here, and its repositories for git's own client. */

import { spawn } from "node:child_process";
import { createHash, createPublicKey, createVerify, generateKeyPairSync } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { listen } from "../../system/testing/listen.ts";
import { git } from "../hosted-git/git.ts";

export interface GithubUser {
  id: number;
  login: string;
  /** By organization; others are no member. */
  roles?: Record<string, "admin" | "member">;
}

export interface GithubInstallation {
  id: number;
  account: { id: number; login: string; type: "User" | "Organization" };
  suspended_at: string | null;
  repository_selection: "all" | "selected";
  /** Full names. */
  repositories: string[];
}

export interface GithubServer {
  /** For the control plane's settings. */
  settings: { host: string; app: { id: string; slug: string; private_key: string } };
  /** By token. */
  users: Record<string, GithubUser>;
  installations: GithubInstallation[];
  /** What else is asked, by "GET /repos/…": a record, a Response whose status counts, or a function of the request's body, or of its query, and of what it accepts. */
  answers: Record<string, unknown>;
  /** By the full name that a repository had before: the one that it has now. */
  renamed: Record<string, string>;
  /** Where git is sent on to, by the repository's full name. */
  moved: Record<string, string>;
  /** How many of git's next requests meet an outage, or get no answer at all. */
  outage: { left: number; isSilent?: boolean };
  /** Method and path of each call to the API. */
  calls: string[];
  /** How much of an hour's limit is used up: what has stayed the same costs nothing. */
  spent(): number;
  /** As when the app is taken away: no token of an installation counts any more. */
  endTokens(): void;
  /** A bare repository, private as all are here. Answers its folder. */
  addRepository(fullName: string): Promise<string>;
  close(): Promise<void>;
}

const refuse = (status: number, message: string) => new Response(JSON.stringify({ message }), { status });

export async function startGithubServer(): Promise<GithubServer> {
  const keys = generateKeyPairSync("rsa", {
    modulusLength: 2048,
    publicKeyEncoding: { type: "spki", format: "pem" },
    privateKeyEncoding: { type: "pkcs8", format: "pem" },
  });
  const folder = mkdtempSync(path.join(tmpdir(), "github-"));
  const users: GithubServer["users"] = {};
  const installations: GithubInstallation[] = [];
  const answers: GithubServer["answers"] = {};
  const moved: GithubServer["moved"] = {};
  const renamed: GithubServer["renamed"] = {};
  const outage: GithubServer["outage"] = { left: 0 };
  const calls: string[] = [];
  /** Of installations: which repositories each opens. */
  const tokens = new Map<string, Pick<GithubInstallation, "repositories">>();
  let count = 0;
  let spent = 0;

  const isApp = (token: string) => {
    const [head, claims = "", signature = ""] = token.split(".");
    const verify = createVerify("RSA-SHA256").update(`${head}.${claims}`);
    if (!verify.verify(createPublicKey(keys.publicKey), signature, "base64url")) return false;
    const { iss, exp } = JSON.parse(Buffer.from(claims, "base64url").toString());
    return iss === "7" && exp > Date.now() / 1000 && exp < Date.now() / 1000 + 600;
  };

  const answer = (method: string, url: URL, token: string, body: string, accept = ""): unknown => {
    const place = url.pathname.replace("/api/v3", "");
    const user = users[token];
    const opened = tokens.get(token);
    const [, kind, first = "", second, third] = place.split("/");
    if (kind === "app") {
      const refusal = answers[`${method} ${place}`];
      if (refusal) return refusal;
      const installation = isApp(token) && installations.find(({ id }) => id === Number(second));
      if (!installation) return null;
      if (third !== "access_tokens") return installation;
      const { repositories: wanted } = JSON.parse(body) as { repositories?: string[] };
      const all = installation.repositories;
      const repositories = wanted ? all.filter((name) => wanted.includes(name.split("/")[1] ?? "")) : all;
      if (installation.suspended_at || (wanted && repositories.length < wanted.length)) return null;
      const made = `ghs_${++count}`;
      // One for all opens what the installation covers at any time.
      tokens.set(made, wanted ? { repositories } : installation);
      return { token: made, expires_at: new Date(Date.now() + 3600_000).toISOString() };
    }
    if (kind === "repos" && third === "installation" && isApp(token)) {
      const name = renamed[`${first}/${second}`] ?? `${first}/${second}`;
      return installations.find(({ repositories }) => repositories.includes(name)) ?? null;
    }
    if (!user && !opened) return refuse(401, "Bad credentials");
    const present = renamed[`${first}/${second}`];
    if (kind === "repos" && present) {
      const location = url.pathname.replace(`${first}/${second}`, present) + url.search;
      return new Response(null, { status: method === "GET" ? 301 : 307, headers: { location } });
    }
    if (place === "/user") return user ?? null;
    if (place.startsWith("/user/memberships/orgs/")) {
      const role = user?.roles?.[place.split("/").at(-1) ?? ""];
      return role ? { role, state: "active" } : null;
    }
    if (place === "/installation/repositories") {
      return { repositories: opened?.repositories.map((full_name) => ({ full_name })) };
    }
    if (kind === "repos" && opened && !opened.repositories.includes(`${first}/${second}`)) return null;
    const known = answers[`${method} ${place}`];
    return typeof known === "function"
      ? known(body ? JSON.parse(body) : url.searchParams, accept)
      : (known ?? null);
  };

  const serveGit = (request: IncomingMessage, reply: ServerResponse, url: URL) => {
    if (outage.left > 0) {
      outage.left--;
      return void (outage.isSilent ? request.destroy() : reply.writeHead(503).end());
    }
    const [, password = ""] = Buffer.from(request.headers.authorization?.slice(6) ?? "", "base64")
      .toString()
      .split(":");
    const repository = /^\/(.+?)\.git\//.exec(url.pathname)?.[1] ?? "";
    const elsewhere = moved[repository];
    if (elsewhere)
      return void reply.writeHead(302, { location: `${elsewhere}/info/refs${url.search}` }).end();
    if (!users[password] && !tokens.get(password)?.repositories.includes(repository)) {
      reply.writeHead(401, { "www-authenticate": "Basic" }).end();
      return;
    }
    const child = spawn("git", ["-c", "safe.directory=*", "-c", "http.receivepack=true", "http-backend"], {
      env: {
        PATH: process.env.PATH,
        GIT_PROJECT_ROOT: folder,
        GIT_HTTP_EXPORT_ALL: "1",
        PATH_INFO: url.pathname,
        QUERY_STRING: url.search.slice(1),
        REQUEST_METHOD: request.method,
        CONTENT_TYPE: request.headers["content-type"],
        HTTP_CONTENT_ENCODING: request.headers["content-encoding"],
        GIT_PROTOCOL: String(request.headers["git-protocol"] ?? ""),
      },
    });
    request.pipe(child.stdin);
    child.stdin.on("error", () => {});
    const pieces: Buffer[] = [];
    child.stdout.on("data", (piece: Buffer) => pieces.push(piece));
    child.on("close", () => {
      const output = Buffer.concat(pieces);
      const end = output.indexOf("\r\n\r\n");
      const headers = output
        .toString("latin1", 0, end)
        .split("\r\n")
        .map((line) => line.split(": "));
      const { Status: status = "200", ...rest } = Object.fromEntries(headers) as Record<string, string>;
      reply.writeHead(Number.parseInt(status, 10), rest).end(output.subarray(end + 4));
    });
  };

  const server = createServer(async (request, reply) => {
    const url = new URL(request.url ?? "", "http://github");
    if (!url.pathname.startsWith("/api/v3/")) return void serveGit(request, reply, url);
    calls.push(`${request.method} ${url.pathname.replace("/api/v3", "")}`);
    const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
    spent++;
    const found = answer(request.method ?? "", url, token, await text(request), request.headers.accept);
    if (found instanceof Response)
      return void reply
        .writeHead(found.status, [...found.headers].flat())
        .end((await found.clone().text()) || "{}");
    const body = JSON.stringify(found ?? { message: "Not Found" });
    const etag = `"${createHash("sha256").update(body).digest("hex")}"`;
    const isKnown = request.headers["if-none-match"] === etag;
    if (isKnown) spent--;
    reply.writeHead(found === null ? 404 : isKnown ? 304 : 200, { "content-type": "application/json", etag });
    reply.end(isKnown ? undefined : body);
  });
  const { url, close } = await listen(server);
  const { host } = new URL(url);
  return {
    settings: { host, app: { id: "7", slug: "tarnwick-runs", private_key: keys.privateKey } },
    users,
    installations,
    answers,
    moved,
    renamed,
    outage,
    calls,
    spent: () => spent,
    endTokens: () => tokens.clear(),
    async addRepository(fullName) {
      const place = path.join(folder, `${fullName}.git`);
      await git(folder, ["init", "--quiet", "--bare", "--initial-branch=main", place]);
      return place;
    },
    async close() {
      await close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
