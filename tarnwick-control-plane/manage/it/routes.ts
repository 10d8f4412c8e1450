/*
 * Defines the HTTP routes for IT projects, boards and sprints, and hooks the neighbouring parts
 * for issues, articles, assets and the desk into the same app. A request passes validation first
 * where it has a body or query. Then the project or sprint is loaded for the caller's account,
 * which gives a 404 for another workspace, and the manager role is checked where a sprint is
 * changed. The functions called after that take bare ids or loaded records and don't check the
 * tenant again, so this order has to be kept.
 */
import { etag } from "hono/etag";
import { z } from "zod";
import type { BoardColumn, Sprint } from "../../../src/lib/manage/it.ts";
import { NEWEST, withEarlier } from "../../../src/lib/newest.ts";
import type { Group } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { valid } from "../../shared/validation.ts";
import { defineAgentHelp } from "./agentHelp.ts";
import { mountArticles } from "./articleRoutes.ts";
import { articleMigrations } from "./articles.ts";
import { mountAssets } from "./assetRoutes.ts";
import { assetMigrations } from "./assets.ts";
import { changeMigrations } from "./changes.ts";
import { fileItItems } from "./checklistItems.ts";
import { commentMigrations } from "./comments.ts";
import { defineAnswers, defineReceipts } from "./desk/answers.ts";
import { confirmationMigrations } from "./desk/confirmations.ts";
import { mountHelpPages } from "./desk/helpPages.ts";
import { defineDeskMail } from "./desk/incoming.ts";
import { mountDesk } from "./desk/routes.ts";
import { deskMigrations } from "./desk/settings.ts";
import { slaOfProject } from "./desk/targets.ts";
import { threadMigrations } from "./desk/threads.ts";
import { issueFileMigrations } from "./issueFiles.ts";
import { mountIssues } from "./issueRoutes.ts";
import { issueMigrations, listColumns } from "./issues.ts";
import { createProject, listProjects, projectMigrations, requireProject } from "./projects.ts";
import {
  completeSprint,
  createSprint,
  listSprints,
  requireSprint,
  resumeSprint,
  runningSprint,
  sprintMigrations,
  startSprint,
} from "./sprints.ts";

/**
 * Spaces around the key are cut off before the pattern is tested. Small letters pass here because
 * `createProject` changes them to capitals.
 */
const newProject = z.object({
  key: z
    .string()
    .trim()
    .regex(/^[A-Za-z0-9]{1,10}$/, "The key takes 1 to 10 letters and digits."),
  name: z.string().trim().min(1, "Give the project a name.").max(120, "The name is too long."),
});
const newSprint = z.object({
  name: z.string().trim().min(1, "Give the sprint a name.").max(120, "The name is too long."),
  goal: z.string().trim().max(500, "The goal is too long.").default(""),
});
/**
 * A bad `done` never fails the request. If it is missing, NEWEST applies; "all", 0 or -5 fail the
 * number check and end in the catch value.
 */
const boardView = z.object({
  sprint: z.string().optional(),
  // Windows from before ask for "all".
  done: z.coerce.number().int().positive().default(NEWEST).catch(withEarlier(NEWEST)),
  done_since: z.string().optional(),
});
/**
 * `move_to` may be null, meaning the backlog, but it can't be left out. The caller has to say
 * where unfinished issues go.
 */
const completion = z.object({ move_to: z.string().nullable() });

export const itGroup: Group = {
  migrations: [
    projectMigrations,
    issueMigrations,
    issueFileMigrations,
    sprintMigrations,
    changeMigrations,
    commentMigrations,
    articleMigrations,
    assetMigrations,
    deskMigrations,
    threadMigrations,
    confirmationMigrations,
  ],
  mount(app, services) {
    const { db } = services;
    app.get("/v1/manage/it/projects", (c) => c.json({ projects: listProjects(db, c.var.account) }));

    app.post("/v1/manage/it/projects", valid("json", newProject), (c) => {
      const { key, name } = c.req.valid("json");
      const project = createProject(db, c.var.account, key, name);
      fileItItems(db, c.var.account);
      return c.json(project, 201);
    });

    // With the etag, a window that asks again for an unchanged board gets a 304 without the body.
    // The board is still computed each time.
    app.get("/v1/manage/it/projects/:id/board", etag(), valid("query", boardView), (c) => {
      const { id } = requireProject(db, c.var.account, c.req.param("id"));
      const { sprint, done: newest, done_since: since } = c.req.valid("query");
      // Only `sprint=active` narrows the board; any other value leaves `sprintId` undefined. If no
      // sprint is running, the fallback is still not undefined, so that case stays distinct from a
      // board without a sprint filter.
      const sprintId = sprint === "active" ? (runningSprint(db, id) ?? "") : undefined;
      // Prepared once for the project and then applied to each issue in the columns.
      const slaOf = slaOfProject(db, id);
      const columns = listColumns(db, id, { sprintId, done: { newest, since } }).map(
        ({ issues, ...column }) => ({
          ...column,
          issues: issues.map((issue) => ({ ...issue, sla: slaOf(issue) })),
        }),
      );
      return c.json({ columns } satisfies { columns: BoardColumn[] });
    });

    app.get("/v1/manage/it/projects/:id/sprints", (c) => {
      const { id } = requireProject(db, c.var.account, c.req.param("id"));
      // `can_plan` asks for the same role that the sprint routes below require, so a window can
      // tell beforehand whether they would refuse the user.
      return c.json({ sprints: listSprints(db, id), can_plan: can(db, c.var.account, "manager") } satisfies {
        sprints: Sprint[];
        can_plan: boolean;
      });
    });

    app.post("/v1/manage/it/projects/:id/sprints", valid("json", newSprint), (c) => {
      const { account } = c.var;
      // Loading comes before the role check, so someone from another workspace gets a 404 and a
      // teammate without the role a 403.
      const project = requireProject(db, account, c.req.param("id"));
      requireRole(db, account, "manager");
      const id = createSprint(db, project.id, c.req.valid("json"));
      // Reads the new sprint back, so the answer has its state and issue counts, which the request
      // body lacks.
      return c.json(requireSprint(db, account, id), 201);
    });

    app.post("/v1/manage/it/sprints/:id/start", (c) => {
      const sprint = requireSprint(db, c.var.account, c.req.param("id"));
      requireRole(db, c.var.account, "manager");
      startSprint(db, sprint);
      return c.json({});
    });

    app.post("/v1/manage/it/sprints/:id/complete", valid("json", completion), (c) => {
      const { account } = c.var;
      const sprint = requireSprint(db, account, c.req.param("id"));
      requireRole(db, account, "manager");
      const { move_to } = c.req.valid("json");
      // The target is loaded for the same account, so an id from another workspace ends in a 404.
      // `completeSprint` then checks that it is planned and belongs to the same project.
      completeSprint(db, sprint, move_to === null ? null : requireSprint(db, account, move_to));
      return c.json({});
    });

    app.post("/v1/manage/it/sprints/:id/resume", (c) => {
      const sprint = requireSprint(db, c.var.account, c.req.param("id"));
      requireRole(db, c.var.account, "manager");
      resumeSprint(db, sprint);
      return c.json({});
    });

    mountIssues(app, services);
    mountArticles(app, services);
    mountAssets(app, services);
    mountDesk(app, services);
    mountHelpPages(app, services);
    defineAnswers(services);
    defineReceipts(services);
    defineDeskMail(services);
    defineAgentHelp(services);
  },
};
