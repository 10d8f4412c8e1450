/*
 * Mounts the HTTP routes for boards and their templates, and sets the rules for live editing and
 * comments on them. Handlers check the input with the schemas above them, look up the board or
 * template for the signed-in account, and leave storing to the functions of boards.ts. The two
 * routes that ask a model share one path: askDesigner gets the answer, applyAnswer turns it into
 * board content, and the result is stored as a new board or put in place of the present one.
 * Routes that depend on what the client last saw take a base_version.
 */
import { z } from "zod";
import { MAX_TITLE } from "../../../src/lib/design/layers/index.ts";
import type { Board, BoardTemplate, BrandCheckResult } from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import { whileSignedIn } from "../../accounts/session.ts";
import { mountComments } from "../../comments/routes.ts";
import type { Group } from "../../group.ts";
import { documentMessages } from "../../live/room.ts";
import { levelOf, reaches } from "../../rights/items.ts";
import { audit, nameInLog } from "../../shared/audit.ts";
import type { Database } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { valid } from "../../shared/validation.ts";
import { heard_spans } from "../heard.ts";
import { removeUnshown } from "../library/assets.ts";
import { defaultKit } from "../library/brandKits.ts";
import { partsIn, showFiles } from "../shownFiles.ts";
import {
  boardMigrations,
  createBoard,
  deleteBoard,
  listBoards,
  listTemplateBoards,
  picturesOn,
  replaceBoard,
  requireBoard,
  requireVersion,
  saveBoard,
  setBoardTemplate,
  setBoardVisibility,
} from "./boards.ts";
import { checkBrand } from "./brand.ts";
import { applyAnswer } from "./designer/applyAnswer.ts";
import { ASSIST_SYSTEM, askDesigner, CREATE_SYSTEM } from "./designer/designer.ts";
import { listPersonas, PERSONA_IDS } from "./designer/personas.ts";
import { listBoardVersions, readBoardVersion } from "./history.ts";
import { styleOf } from "./templates/parts.ts";
import { BLANK, type BoardStart, drawTemplate, TEMPLATES } from "./templates/templates.ts";

const title = z.string().max(MAX_TITLE, "The title is too long.");
const base_version = z.number().int();
/**
 * A missing role and an unknown one both become "designer", so a client with an outdated list of
 * personas still gets its design.
 */
const role = z.enum(PERSONA_IDS).default("designer").catch("designer");
const content = z.object({
  base_version,
  title,
  background: z.string().max(40),
  nodes: z.array(z.unknown()),
  /** Written without a live connection: who has one doesn't know what is in it. */
  is_news: z.boolean().default(false),
  heard_spans,
});
/**
 * Either one or the other: the first form that fits wins and drops unknown keys, so a body with
 * both fields changes the visibility only.
 */
const change = z.union([
  z.object({ visibility: z.enum(["private", "workspace"]) }),
  z.object({ is_template: z.boolean() }),
]);
const brief = z.object({
  brief: z.string().trim().min(3, "Say in a few words what the board is for.").max(4000),
  template_id: z.string(),
  role,
});
const wish = z.object({
  instruction: z.string().trim().min(1, "Say what is to change.").max(4000),
  role,
  base_version,
});
const scope = z.object({ scope: z.enum(["mine", "workspace"]).default("mine") });

/** A template, or a board that serves as one. */
function startFrom(db: Database, account: Account, templateId: string): BoardStart {
  // Built-in templates are looked up first and drawn with the account's default kit; any other id
  // is taken for a board.
  const template = TEMPLATES.find(({ id }) => id === templateId);
  if (template) return drawTemplate(template, defaultKit(db, account));
  const board = requireBoard(db, account, templateId);
  // A board that people can open but that no longer serves as a template is refused as well.
  if (!board.is_template) throw failure(404, "This template doesn't exist any more.");
  return board;
}

export const boardsPart: Group = {
  migrations: [boardMigrations],
  mount(app, services) {
    const { db, live } = services;
    live.define("boards", {
      ...documentMessages,
      onEdit(message, { account, itemId }) {
        // Looks at the pictures in the layers of a live edit, before any save, so that they can be
        // shown to the others on the board.
        showFiles(services, account, itemId, picturesOn(partsIn(message, "layer")));
      },
      // Any level at all is enough to stay in the room; editing needs "editor" or more.
      mayStay: (account, id) => levelOf(db, account, id) !== null,
      mayEdit: (account, id) => reaches(levelOf(db, account, id), "editor"),
    });
    mountComments(app, services, {
      path: "/v1/design/boards",
      requireItem: (account, id) => void requireBoard(db, account, id),
      writers: "viewer",
      // Tells those who have the board open that its comments changed; the message carries no
      // content.
      onChange: (id) => live.send("boards", id, { type: "comments" }),
    });

    app.get("/v1/design/templates", (c) => {
      const own = listTemplateBoards(db, c.var.account);
      const kit = defaultKit(db, c.var.account);
      // Drawn anew at each request, so the previews follow the present default kit.
      const templates = TEMPLATES.map((template): BoardTemplate => {
        const { id, name, width, height } = template;
        const { background, nodes } = drawTemplate(template, kit);
        return { id, name, width, height, drawn: { background, nodes } };
      });
      return c.json({ templates: [...templates, ...own] });
    });
    app.get("/v1/design/agents", (c) => c.json({ agents: listPersonas() }));

    app.get("/v1/design/boards", valid("query", scope), (c) =>
      c.json({ boards: listBoards(db, c.var.account, c.req.valid("query").scope) }),
    );
    app.post("/v1/design/boards", valid("json", z.object({ template_id: z.string() })), (c) => {
      const { account } = c.var;
      const { template_id } = c.req.valid("json");
      const start = startFrom(db, account, template_id);
      // A blank board gets a neutral name; the others begin with the title of their template.
      const title = template_id === BLANK ? "Untitled board" : start.title;
      return c.json(createBoard(services, account, { ...start, title }), 201);
    });
    app.post("/v1/design/boards/generate", valid("json", brief), async (c) => {
      const { account } = c.var;
      const { brief, template_id, role } = c.req.valid("json");
      const start = startFrom(db, account, template_id);
      const kit = defaultKit(db, account);
      const wish = { board: start, text: brief, role, kit, signal: whileSignedIn(c, services.db) };
      const answer = await askDesigner(services, account, CREATE_SYSTEM, wish);
      // If the model gives no title, the first 60 characters of the brief serve. As a brief has at
      // least 3 characters after trimming, the title of the template never gets through to the
      // finished board.
      const titled = { ...answer, title: answer.title || brief.slice(0, 60).trim() };
      const finished = applyAnswer(start, titled, styleOf(kit).body);
      // The order matters: title, background and nodes of the finished design replace those of the
      // template, while its width and height stay.
      return c.json(createBoard(services, account, { ...start, ...finished }), 201);
    });

    app.get("/v1/design/boards/:id", (c) => c.json(requireBoard(db, c.var.account, c.req.param("id"))));
    app.put("/v1/design/boards/:id", valid("json", content), (c) => {
      const id = c.req.param("id");
      const { is_news, ...board } = c.req.valid("json");
      const version = saveBoard(services, c.var.account, id, board);
      // Sent after saving, with the new version. For a save made without a live connection, the
      // message also asks the others to reload, as they haven't seen its content; otherwise both
      // fields are left out.
      live.send("boards", id, { type: "saved", version, ...(is_news && { is_news, reload: true }) });
      return c.json({ version });
    });
    app.patch("/v1/design/boards/:id", valid("json", change), (c) => {
      const id = c.req.param("id");
      const wanted = c.req.valid("json");
      // The union lets only one of the two fields through, so the presence of "visibility"
      // decides.
      if ("visibility" in wanted) setBoardVisibility(services, c.var.account, id, wanted.visibility);
      else setBoardTemplate(db, c.var.account, id, wanted.is_template);
      return c.json(wanted);
    });
    app.delete("/v1/design/boards/:id", (c) => {
      const { title, visibility } = deleteBoard(services, c.var.account, c.req.param("id"));
      removeUnshown(services);
      // Title and visibility come from what deleteBoard returns, since the board can't be looked
      // up any more at this point.
      audit(db, c.var.account, "deleted", nameInLog("board", title, visibility === "workspace"));
      return c.body(null, 204);
    });
    app.post("/v1/design/boards/:id/live/ticket", (c) => {
      const { id } = requireBoard(db, c.var.account, c.req.param("id"));
      // Whoever may read the board gets a ticket; whether they may also edit is settled here and
      // goes along with it.
      const canEdit = reaches(levelOf(db, c.var.account, id), "editor");
      return c.json(live.ticket(c, "boards", id, { canEdit }));
    });

    app.get("/v1/design/boards/:id/versions", (c) => {
      // listBoardVersions knows nothing of accounts, so the board must be required first.
      const { id } = requireBoard(db, c.var.account, c.req.param("id"));
      return c.json({ versions: listBoardVersions(db, id) });
    });
    app.post("/v1/design/boards/:id/restore", valid("json", z.object({ version: z.number().int() })), (c) => {
      const id = c.req.param("id");
      const { version } = c.req.valid("json");
      // The board keeps its present name, by which people look for it.
      const restore = ({ title }: Board) => ({ ...readBoardVersion(db, id, version), title });
      // The title is spread last and so wins over the one in the kept version; background and
      // nodes come from that version.
      return c.json(replaceBoard(services, c.var.account, id, restore));
    });

    app.post("/v1/design/boards/:id/assist", valid("json", wish), async (c) => {
      const { account } = c.var;
      const id = c.req.param("id");
      const { instruction, role, base_version } = c.req.valid("json");
      const board = requireBoard(db, account, id, "editor");
      // Checked before the model is asked, so that an outdated client gets its refusal without
      // waiting for an answer.
      requireVersion(board, base_version);
      const kit = defaultKit(db, account);
      const wish = { board, text: instruction, role, kit, signal: whileSignedIn(c, services.db) };
      // Assisting never renames a board: without a title in the answer, applyAnswer falls back on
      // the one the board has.
      const { title: _, ...answer } = await askDesigner(services, account, ASSIST_SYSTEM, wish);
      // Works on the board as replaceBoard hands it over, not on the one read before the model was
      // asked. What others did in between stays: if the answer changes layers A and B and B was
      // deleted meanwhile, only A changes.
      const apply = (now: Board) => applyAnswer(now, answer, styleOf(kit).body);
      return c.json({ ...replaceBoard(services, c.var.account, id, apply), summary: answer.summary });
    });

    // For the routes that make no sense without a kit. Generating and assisting call defaultKit
    // directly and go on with null.
    const requireKit = (account: Account) => {
      const kit = defaultKit(db, account);
      if (kit) return kit;
      throw failure(409, "There is no default brand kit yet. Choose one on the Library tab.");
    };
    app.get("/v1/design/boards/:id/brand-check", (c) => {
      const board = requireBoard(db, c.var.account, c.req.param("id"));
      const kit = requireKit(c.var.account);
      // checkBrand gives both the issues and a mended board; this route reports the issues and
      // stores nothing, while apply-kit below stores the mended board.
      return c.json({ kit: kit.name, issues: checkBrand(board, kit).issues } satisfies BrandCheckResult);
    });
    app.post("/v1/design/boards/:id/apply-kit", valid("json", z.object({ base_version })), (c) => {
      const { id } = requireBoard(db, c.var.account, c.req.param("id"));
      const kit = requireKit(c.var.account);
      const mend = (board: Board) => {
        // The version is checked inside the callback, so check and mending look at the same state
        // of the board.
        requireVersion(board, c.req.valid("json").base_version);
        return checkBrand(board, kit).mended;
      };
      return c.json(replaceBoard(services, c.var.account, id, mend));
    });
  },
};
