import { z } from "zod";
import type { Group } from "../shared/group.ts";
import { valid } from "../shared/validation.ts";
import { installationMigrations } from "./installations.ts";
import { findGithubPerson, githubPeopleMigrations, linkGithubPerson, unlinkGithubPerson } from "./people.ts";

const access = z.object({ token: z.string().trim().min(1).max(1000) });

export const githubGroup: Group = {
  migrations: [githubPeopleMigrations, installationMigrations],
  mount(app, services) {
    app.get("/v1/github/account", (c) =>
      c.json({
        host: services.settings.github.host,
        login: findGithubPerson(services, c.var.account)?.login ?? null,
      }),
    );
    app.put("/v1/github/account", valid("json", access), async (c) =>
      c.json({ login: await linkGithubPerson(services, c.var.account, c.req.valid("json").token) }),
    );
    app.delete("/v1/github/account", (c) => {
      unlinkGithubPerson(services, c.var.account);
      return c.body(null, 204);
    });
  },
};
