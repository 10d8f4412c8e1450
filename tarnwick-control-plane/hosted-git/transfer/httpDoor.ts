/*
 * Lets git's client clone and push over HTTP by joining each request to a git process. A client
 * first asks `info/refs` what there is, then posts to the address of the transfer it wants. Each
 * of these requests signs in anew and has its rights checked by `open`, since nothing is
 * remembered between them. What git writes is streamed back as it comes, without being collected
 * first.
 */
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { createGunzip } from "node:zlib";
import type { Context } from "hono";
import type { Account } from "../../accounts/accounts.ts";
import { findSignIn } from "../../accounts/tokens.ts";
import type { App, Services } from "../../group.ts";
import { failure } from "../../shared/errors.ts";
import { openRunAccess } from "./runAccess.ts";
import { readAbilities, requireTransfer, startTransfer, TRANSFERS, type Transfer } from "./transfer.ts";

const REPOSITORY = "/v1/core/git/:tenant/:repository";

/**
 * Where git's client clones from and pushes to. Mounted before the limits and the sign-in of everything else: git
 * sends a password, and packs of any size.
 */
export function mountHttpDoor(app: App, services: Pick<Services, "db" | "vault" | "git">): void {
  const { db, git } = services;
  const open = (c: Context, transfer: Transfer) => {
    const { tenant = "", repository: name = "" } = c.req.param();
    const { account, repositoryId } = signIn(c, services);
    const repository = requireTransfer(db, account, [tenant, name], transfer);
    // Only an access made for a run names a repository. An ordinary sign-in has none and is bound
    // by the account's rights alone.
    if (repositoryId && repositoryId !== repository.id) {
      throw failure(403, "This access is for another repository.");
    }
    return repository;
  };
  const start = (c: Context, transfer: Transfer, isLook = false) =>
    startTransfer(db, git.folderOf, () => open(c, transfer), transfer, {
      args: ["--stateless-rpc"],
      isLook,
      protocol: c.req.header("git-protocol"),
    });
  const reply = (c: Context, type: string, pieces: AsyncIterable<Uint8Array>) =>
    c.body(Readable.toWeb(Readable.from(pieces, { objectMode: false })) as ReadableStream, 200, {
      "content-type": `application/x-git-${type}`,
      "cache-control": "no-cache",
    });

  app.get(`${REPOSITORY}/info/refs`, async (c) => {
    const transfer = TRANSFERS.find((name) => c.req.query("service") === `git-${name}`);
    if (!transfer) throw failure(403, "This git is too old to clone from here. Use version 1.6.6 or later.");
    const look = async () => {
      // The header is a list parted by colons, so `version=2` must fill a whole entry:
      // `version=20` doesn't match. In version 2 the first answer tells abilities instead of
      // branches, so no transfer is started for it.
      if (transfer === "upload-pack" && /(^|:)version=2(:|$)/.test(c.req.header("git-protocol") ?? ""))
        return [await readAbilities(git.folderOf(open(c, transfer).id))];
      const { child } = start(c, transfer, true);
      // A look has no input, and closing it keeps git from waiting for some.
      child.stdin.end();
      return child.stdout as AsyncIterable<Buffer>;
    };
    // Awaited before the reply begins, so that a failed sign-in can still answer with its own
    // status instead of a 200.
    const found = await look();
    const head = `# service=git-${transfer}\n`;
    // In git's line format the length counts its own four digits. For `upload-pack` the line has
    // 26 characters, 30 with the digits, which gives `001e`. The `0000` after it ends the section.
    const length = (head.length + 4).toString(16).padStart(4, "0");
    async function* pieces() {
      yield Buffer.from(`${length}${head}0000`);
      yield* found;
    }
    return reply(c, `${transfer}-advertisement`, pieces());
  });

  for (const transfer of TRANSFERS) {
    app.post(`${REPOSITORY}/git-${transfer}`, (c) => {
      const { child, ended } = start(c, transfer);
      const body = Readable.fromWeb(c.req.raw.body as never);
      const isPacked = c.req.header("content-encoding") === "gzip";
      // git says itself what it misses when a client breaks off, and may have its answer before the end.
      const sent = isPacked ? pipeline(body, createGunzip(), child.stdin) : pipeline(body, child.stdin);
      // Without a handler, the rejection would count as unhandled, which by default ends a Node
      // process.
      sent.catch(() => {});
      async function* pieces() {
        yield* child.stdout as AsyncIterable<Buffer>;
        // Whoever looks at the repository right after a push must find it.
        await ended;
      }
      return reply(c, `${transfer}-result`, pieces());
    });
  }

  // Registered last, so it catches only what the routes above left over, such as a clone address
  // opened in a browser.
  app.all("/v1/core/git/*", () => {
    throw failure(404, "This address is for git. Clone it, or open the repository in Tarnwick, under Core.");
  });
}

/** For an access that was made for a run, also the only repository that it opens. */
function signIn(
  c: Context,
  { db, vault }: Pick<Services, "db" | "vault">,
): { account: Account; repositoryId?: string } {
  const [scheme = "", value = ""] = (c.req.header("authorization") ?? "").split(/ +/);
  // Git sends `name:password` in base64, and everything up to the first colon is dropped, so the
  // user name doesn't matter: `x:abc` gives `abc`. Other schemes, such as the Bearer header of a
  // run, are taken as they are.
  const password =
    scheme.toLowerCase() === "basic"
      ? Buffer.from(value, "base64")
          .toString()
          .replace(/^[^:]*:/, "")
      : value;
  const signIn = findSignIn(db, password, ["api", "access"]) ?? openRunAccess(db, vault, password);
  if (signIn) return signIn;
  // The header matters as much as the status: git tries without a password first and asks for one
  // when it is challenged.
  throw failure(
    401,
    password
      ? "This isn't a valid API token. Copy yours from the repository's page in Tarnwick."
      : "Sign in with your Tarnwick API token as the password.",
    { "www-authenticate": 'Basic realm="Tarnwick", charset="UTF-8"' },
  );
}
