/*
 * Serves the routes under /v1/github through which a signed-in account manages its two links to
 * GitHub: the app's installations and the person's own access. Bodies are checked against the
 * schemas before a handler runs, and the handlers pass the account of the request to functions
 * that do the work. The group also brings the tables that both links are kept in.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";
import {
  installAddress,
  installationMigrations,
  linkInstallation,
  listInstallations,
  unlinkInstallation,
} from "./installations.ts";
import { mountInstalledPage } from "./installedPage.ts";
import {
  findGithubPerson,
  githubPeopleMigrations,
  linkGithubPerson,
  unlinkGithubPerson,
  whyEnded,
} from "./people.ts";

const access = z.object({ token: z.string().trim().min(1).max(1000) });
const installation = z.object({ installation_id: z.int().min(1) });

export const githubGroup: Group = {
  migrations: [githubPeopleMigrations, installationMigrations],
  mount(app, services) {
    app.get("/v1/github", async (c) => {
      const configured = services.settings.github.app !== null;
      // Where no app is set up, the list is empty without being looked up.
      const installations = configured ? await listInstallations(services, c.var.account) : [];
      return c.json({ configured, install_url: installAddress(services, c.var.account), installations });
    });
    app.post("/v1/github/installations", valid("json", installation), async (c) => {
      await linkInstallation(services, c.var.account, c.req.valid("json").installation_id);
      return c.json({}, 201);
    });
    app.delete("/v1/github/installations/:id", (c) => {
      unlinkInstallation(services, c.var.account, Number(c.req.param("id")));
      return c.body(null, 204);
    });

    mountInstalledPage(app, services);

    app.get("/v1/github/account", async (c) => {
      // Asks GitHub each time a linked account is read. `problem` is left out of the answer, not
      // sent as null, when there is none.
      const problem = await whyEnded(services, c.var.account);
      return c.json({
        host: services.settings.github.host,
        login: findGithubPerson(services, c.var.account)?.login ?? null,
        ...(problem && { problem }),
      });
    });
    app.put("/v1/github/account", valid("json", access), async (c) =>
      c.json({ login: await linkGithubPerson(services, c.var.account, c.req.valid("json").token) }),
    );
    // Answers 204 even if nothing was linked, so it can be repeated.
    app.delete("/v1/github/account", (c) => {
      unlinkGithubPerson(services, c.var.account);
      return c.body(null, 204);
    });
  },
};
