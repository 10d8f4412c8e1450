/** Canvases of a run: what its agent wanted seen rather than read, each with a page of its own. */
import type { Context } from "hono";
import { canvasLibrary } from "../../scripts/canvasLibraries.ts";
import { buildCanvasDocument, type CanvasKind, canvasKindOf } from "../../src/lib/canvas/canvasDocument.ts";
import { canvasHeaders, canvasSandbox } from "../../src/lib/canvas/canvasRules.ts";
import type { CloudCanvas } from "../../src/lib/cloudRuns/records.ts";
import { escapeHtmlAttr, escapeHtmlText } from "../../src/lib/escapeHtml.ts";
import type { Account } from "../accounts/accounts.ts";
import { findReader, readerNow } from "../accounts/readers.ts";
import type { App, Services } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId, newSecret } from "../shared/ids.ts";
import { findReadableRun, requireOwnRun } from "./records.ts";

interface Canvas {
  id: string;
  run_id: string;
  title: string;
  kind: CanvasKind;
  code: string;
  /**
   * Null as long as the canvas isn't shared. Otherwise it is the last part of the public address,
   * and whoever has that needs no signature.
   */
  share_secret: string | null;
}

type CanvasServices = Pick<Services, "db" | "vault" | "address">;

const LABELS: Record<CanvasKind, string> = {
  html: "Page",
  svg: "Drawing",
  mermaid: "Diagram",
  markdown: "Text",
  react: "Component",
};
const LONGEST_TITLE = 100;

/**
 * Takes the first title, h1, Markdown heading or "title" line in the code. Text with a brace is
 * left out, since in a component it is an expression: "<h1>{1 + 1} runs</h1>" gives "Component".
 */
function titleOf(kind: CanvasKind, code: string): string {
  const own = /<title>([^<{]+)<\/title>|<h1[^>]*>([^<{]+)<\/h1>|^# (.+)$|^title:? (.+)$/im
    .exec(code)
    ?.slice(1)
    .find(Boolean);
  // Only one of the four groups is filled by a match. A title of mere spaces is empty after
  // trimming and gives way to the label, too.
  return own?.trim().slice(0, LONGEST_TITLE) || LABELS[kind];
}

/** Line by line, since an agent's answer may be long and hold anything. */
function* blocksIn(answer: string): Generator<{ language: string; code: string }> {
  // The block being read, or null between blocks. One that the answer never closes isn't yielded.
  let open: { marks: string; language: string; lines: string[] } | null = null;
  for (const line of answer.split("\n")) {
    const [, marks = "", language = ""] = /^(`{3,})(\w*)/.exec(line) ?? [];
    if (!open) {
      // A fence without a language opens nothing, so the lines after it are passed over.
      if (language) open = { marks, language, lines: [] };
    } else if (marks.length >= open.marks.length && line.trimEnd() === marks) {
      // A block ends at a line of nothing but backticks, at least as many as opened it. Three
      // within a block that four have opened are part of its code.
      yield { language: open.language, code: open.lines.join("\n") };
      open = null;
    } else open.lines.push(line);
  }
}

/** Keeps those in an answer. Answers the titles of new ones. */
export function keepCanvases(db: Database, runId: string, answer: string): string[] {
  const list = "SELECT code FROM agent_run_canvases WHERE run_id = ?";
  // Canvases are told apart by their exact code within a run, so an answer that repeats one adds
  // no row, while a changed one becomes a new canvas.
  const kept = new Set(db.all<{ code: string }>(list, runId).map(({ code }) => code));
  return [...blocksIn(answer)].flatMap(({ language, code }) => {
    const kind = canvasKindOf(language);
    if (!kind || !code.trim() || kept.has(code)) return [];
    // Also catches the same block twice in one answer.
    kept.add(code);
    const title = titleOf(kind, code);
    // The values go in by position, so their order has to match the table's columns. The last one
    // is the share secret: a new canvas is private.
    db.run(
      "INSERT INTO agent_run_canvases VALUES (?, ?, ?, ?, ?, NULL)",
      newId("canvas"),
      runId,
      title,
      kind,
      code,
    );
    return [title];
  });
}

/**
 * Addresses last from 24 to 25 hours, since toReply first rounds up to the full hour: one made at
 * 10:20 ends at 11:00 on the next day.
 */
const LIFETIME_MS = 24 * 3600_000;
/**
 * The text that is signed. Making and checking an address both build it here, and it names canvas,
 * reader and end, so none of them can be changed without breaking the signature.
 */
const claims = (id: string, reader: string, until: string) => `run canvas ${id} for ${reader} ${until}`;

function toReply(
  { vault, address }: CanvasServices,
  account: Account,
  { id, title, share_secret }: Canvas,
): CloudCanvas {
  const reader = readerNow(account.id);
  // The addresses stay the same for an hour, so that who asks again and again gets the same list.
  const until = String(Math.ceil(Date.now() / 3600_000) * 3600_000 + LIFETIME_MS);
  return {
    id,
    title,
    shared: share_secret !== null,
    ...(share_secret && { share_url: `${address()}/canvases/shared/${share_secret}` }),
    view_path: `/canvases/${id}?${new URLSearchParams({
      until,
      reader,
      signature: vault.sign(claims(id, reader, until)),
    })}`,
  };
}

/**
 * The order of rowid is the order in which the canvases were kept.
 */
export const listCanvases = (services: CanvasServices, reader: Account, runId: string): CloudCanvas[] =>
  services.db
    .all<Canvas>("SELECT * FROM agent_run_canvases WHERE run_id = ? ORDER BY rowid", runId)
    .map((canvas) => toReply(services, reader, canvas));

const findCanvas = (db: Database, id: string) =>
  db.get<Canvas>("SELECT * FROM agent_run_canvases WHERE id = ?", id);

/**
 * Sharing again keeps the present address. Taking the share back drops it for good, and a later
 * share makes a new one.
 */
export function shareCanvas(
  services: CanvasServices,
  account: Account,
  id: string,
  isShared: boolean,
): CloudCanvas {
  const { db } = services;
  const canvas = findCanvas(db, id);
  if (!canvas) throw failure(404, "This canvas doesn't exist any more.");
  requireOwnRun(db, account, canvas.run_id);
  // Only sharing is barred for a closed run: its owner can still take back an address that is
  // already public.
  if (isShared && db.get("SELECT 1 FROM closed_agent_runs WHERE id = ?", canvas.run_id))
    throw failure(403, "This was made in a repository that isn't open to you any more.");
  const secret = isShared ? (canvas.share_secret ?? newSecret("canvas")) : null;
  db.run("UPDATE agent_run_canvases SET share_secret = ? WHERE id = ?", secret, id);
  return toReply(services, account, { ...canvas, share_secret: secret });
}

/** For whoever leaves: the public addresses don't open again when they come back. */
export const unshareCanvasesOf = (db: Database, accountId: string) =>
  db.run(
    `UPDATE agent_run_canvases SET share_secret = NULL
     WHERE share_secret IS NOT NULL AND (SELECT account_id FROM agent_runs WHERE id = run_id) = ?`,
    accountId,
  );

/** An origin of its own, and the rules of canvases everywhere. */
function frameHeaders(kind: CanvasKind): Record<string, string> {
  // The policy is taken out of the other headers so that the sandbox and the rule on who may frame
  // it can be joined to it in one header.
  const { "content-security-policy": policy, ...headers } = canvasHeaders();
  const frame = `sandbox ${canvasSandbox(kind)}; ${policy}; frame-ancestors 'self'`;
  return { ...headers, "content-security-policy": frame };
}
/** Around it, so that it can't go to another address either, which would be told what the agent has read. */
const PAGE_POLICY = "default-src 'none'; style-src 'unsafe-inline'; frame-src 'self'; frame-ancestors 'none'";

/**
 * Writes to the URL it is given. The added parameter makes the inner address differ from the outer
 * one, as browsers don't load a page into a frame of itself. It isn't part of the signed text, so
 * the signature still holds.
 */
const framePage = ({ title }: Canvas, address: URL) => {
  address.searchParams.set("frame", "1");
  const source = escapeHtmlAttr(address.pathname + address.search);
  return `<!doctype html><meta charset="utf-8"><title>${escapeHtmlText(title)}</title>
<style>html, body, iframe { margin: 0; border: 0; width: 100%; height: 100%; display: block; }</style>
<iframe src="${source}" title="Canvas"></iframe>`;
};

/** Opened by a browser without a sign-in. Mounted before the headers of everything else, which allow no such code. */
export function mountCanvasPages(app: App, { db, vault }: Pick<Services, "db" | "vault">): void {
  const show = (c: Context, canvas: Canvas | undefined) => {
    if (!canvas) throw failure(404, "This address has expired. Open the canvas again in Tarnwick.");
    // One address serves both the outer page and the canvas in it, told apart by what the browser
    // says it is loading for. Without that header the outer page is sent, so the agent's code is
    // answered only to a frame.
    const isFramed = c.req.header("sec-fetch-dest") === "iframe";
    return c.html(
      isFramed ? buildCanvasDocument(canvas.kind, canvas.code) : framePage(canvas, new URL(c.req.url)),
      200,
      {
        ...(isFramed ? frameHeaders(canvas.kind) : { "content-security-policy": PAGE_POLICY }),
        "referrer-policy": "no-referrer",
        "cache-control": "no-store",
      },
    );
  };
  app.get("/canvases/:id", (c) => {
    const { until = "", reader = "", signature = "" } = c.req.query();
    const id = c.req.param("id");
    // The end is compared as a number but signed as text, so a later one put into the address
    // fails the signature.
    const isSigned = vault.isSigned(claims(id, reader, until), signature) && Number(until) > Date.now();
    const canvas = isSigned ? findCanvas(db, id) : undefined;
    const account = findReader(db, reader);
    // The reader's access to the run is looked up at each opening, so a signed address stops
    // working before its end if that access is lost. Every refusal gives the same 404.
    return show(c, canvas && account && findReadableRun(db, account, canvas.run_id) ? canvas : undefined);
  });
  // Whoever has left can't take it back any more, and nobody else can.
  app.get("/canvases/shared/:secret", (c) =>
    show(
      c,
      db.get<Canvas>(
        `SELECT c.* FROM agent_run_canvases c JOIN agent_runs r ON r.id = c.run_id
         JOIN accounts a ON a.id = r.account_id WHERE c.share_secret = ? AND a.ended_at IS NULL`,
        c.req.param("secret"),
      ),
    ),
  );
  app.get("/canvas/:library{[a-z-]+\\.js}", (c) => {
    // The route takes only small letters and dashes before ".js". A name that the library doesn't
    // know is a 404.
    const source = canvasLibrary(c.req.param("library").replace(/\.js$/, ""));
    if (!source) return c.notFound();
    return c.body(source, 200, {
      "content-type": "text/javascript",
      "cache-control": "public, max-age=86400",
    });
  });
}
