/** A pull request for whoever follows a link to it in a browser. What can be done about it is in the application. */
import { html } from "hono/html";
import { requireSession } from "../accounts/session.ts";
import type { App, Services } from "../group.ts";
import { page } from "../shared/page.ts";
import { readPatch } from "./comparison.ts";
import { requirePull } from "./pulls.ts";
import { requireRepository } from "./repositories.ts";
import { bringUpToDate } from "./review.ts";

/** Below the control plane's address. */
export const pullPagePath = (repositoryId: string, number: number) => `/core/${repositoryId}/pulls/${number}`;

/**
 * Needs only the database and the git folders. Reading the page may write as well, since
 * `bringUpToDate` saves a new comparison when a branch has moved.
 */
export function mountPullPage(app: App, { db, git }: Pick<Services, "db" | "git">): void {
  app.get("/core/:id/pulls/:number", requireSession(db), async (c) => {
    const { id, number } = c.req.param();
    // Throws a 404 for a repository that the account can't read, before git is asked anything.
    const repository = { ...requireRepository(db, c.var.account, id), folder: git.folderOf(id) };
    const pull = await bringUpToDate(db, repository, requirePull(db, repository, Number(number)));
    // Null until a comparison has been saved. For a merged or closed pull request they are the
    // commits compared last, so its changes can still be shown after the branches have moved on.
    const { base_commit, source_commit } = pull;
    const { patch, truncated } =
      base_commit && source_commit
        ? await readPatch(repository.folder, base_commit, source_commit)
        : { patch: "", truncated: false };
    // Hono's `html` escapes the plain strings put into it, such as title, description and patch;
    // only nested `html` pieces go in as markup.
    return c.html(
      page(
        { title: pull.title, width: "wide" },
        html`<h1>${pull.title} <span class="muted">#${pull.number}</span></h1>
          <p class="muted">${repository.name}: ${pull.source_branch} into ${pull.target_branch}, ${pull.state}. Merge or close it in Tarnwick, under Core.</p>
          ${pull.body ? html`<section class="card pre">${pull.body}</section>` : ""}
          <p>${pull.changed_files} changed file${pull.changed_files === 1 ? "" : "s"}, +${pull.additions} −${pull.deletions}</p>
          <pre>${patch || "There is nothing to compare any more."}</pre>
          ${truncated ? html`<p class="muted">The rest of the changes is left out here.</p>` : ""}`,
      ),
    );
  });
}
