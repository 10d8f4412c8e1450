/** Where GitHub sends the browser of whoever has installed the owner's app: connected, or told what is left to do. */
import { html } from "hono/html";
import { HTTPException } from "hono/http-exception";
import { z } from "zod";
import { requireSession } from "../accounts/session.ts";
import type { App, Services } from "../group.ts";
import { errorNote, noticePage, page } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { linkNewInstallation, listInstallations } from "./installations.ts";
import { findGithubPerson } from "./people.ts";

const returned = z.object({
  /** Absent while an owner of the organization still has to agree. */
  installation_id: z.coerce.number().int().min(1).optional(),
  /** Absent when the installation was begun or changed at GitHub. */
  state: z.string().max(500).optional(),
});

export function mountInstalledPage(app: App, services: Services): void {
  app.get("/github/installed", requireSession(services.db), valid("query", returned), async (c) => {
    const { account } = c.var;
    const { installation_id: id, state } = c.req.valid("query");
    if (!id)
      return c.html(
        noticePage(
          "GitHub has asked an owner",
          "As soon as an owner of the organization agrees, connect its repositories in Tarnwick: Settings, Cloud Agents.",
        ),
      );
    let problem = "";
    if (state && findGithubPerson(services, account)) {
      try {
        await linkNewInstallation(services, account, id, state);
      } catch (error) {
        if (!(error instanceof HTTPException)) throw error;
        problem = error.message;
      }
    }
    const linked = await listInstallations(services, account);
    const found = linked.find(({ installation_id }) => installation_id === id);
    if (found)
      return c.html(
        noticePage(
          "Your repositories are connected",
          `Cloud agents of your workspace reach those that you chose at ${found.account_login}. You can close this page.`,
        ),
      );
    return c.html(
      page(
        { title: "One step is left" },
        html`<h1>One step is left</h1>
          ${errorNote(problem)}
          <p>The app is installed on GitHub. To let cloud agents reach the repositories, go to <strong>Settings → Cloud Agents</strong> in Tarnwick:</p>
          <ol>
            <li>Connect your GitHub account, if it isn't yet: it shows that the repositories are yours to share.</li>
            <li>Choose <strong>I already installed it</strong> and enter <code>${id}</code>.</li>
          </ol>`,
      ),
    );
  });
}
