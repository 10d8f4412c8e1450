/*
 * Serves the articles of a project over HTTP: listing, writing, changing and publishing them. The
 * routes check the shape of what is sent and leave rights and storage to the functions they call.
 * Listing and creating first look up the project for the account, whereas a change names only the
 * article, so `changeArticle` checks the workspace itself.
 */
import { z } from "zod";
import type { App, Services } from "../../group.ts";
import { can } from "../../rights/roles.ts";
import { withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { changeArticle, createArticle, listArticles } from "./articles.ts";
import { helpPageOf, readDesk } from "./desk/settings.ts";
import { requireProject } from "./projects.ts";

const articleText = z.object({
  title: z.string().trim().min(1, "Give the article a title.").max(200, "The title is too long."),
  body: z.string().max(100_000, "The article is too long."),
});
/**
 * The first shape that fits wins, and zod drops unknown keys: a request with both `published` and
 * a new title only changes `published`.
 */
const articleChange = z.union([z.object({ published: z.boolean() }), withRead(articleText)]);

export function mountArticles(app: App, services: Services): void {
  const { db } = services;
  app.get("/v1/manage/it/projects/:id/articles", (c) => {
    const { id } = requireProject(db, c.var.account, c.req.param("id"));
    const page = helpPageOf(services, readDesk(db, id));
    // Only a published article gets a public address, and only if the project has a help page.
    const articles = listArticles(db, id, c.req.query("q")).map((article) => ({
      ...article,
      ...(page && article.published && { public_url: `${page}/articles/${article.id}` }),
    }));
    return c.json({ articles, can_publish: can(db, c.var.account, "manager") });
  });

  app.post("/v1/manage/it/projects/:id/articles", valid("json", articleText), (c) => {
    createArticle(db, requireProject(db, c.var.account, c.req.param("id")).id, c.req.valid("json"));
    return c.json({}, 201);
  });

  app.patch("/v1/manage/it/articles/:id", valid("json", articleChange), (c) => {
    changeArticle(db, c.var.account, c.req.param("id"), c.req.valid("json"));
    return c.json({});
  });
}
