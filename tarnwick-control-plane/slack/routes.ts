import { z } from "zod";
import { requireSession } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { noticePage } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { installAddress, linkInstallation, listInstallations, slackMigrations } from "./installations.ts";

const granted = z.object({ code: z.string().max(500).optional(), state: z.string().max(500) });

export const slackGroup: Group = {
  migrations: [slackMigrations],
  mount(app, services) {
    app.get("/v1/slack/installation", (c) =>
      c.json({ installations: listInstallations(services, c.var.account.tenantId) }),
    );
    app.get("/v1/slack/install-url", (c) => c.json({ url: installAddress(services, c.var.account) }));

    // Slack leads the browser back here.
    app.use("/slack/*", requireSession(services.db));
    app.get("/slack/installed", valid("query", granted), async (c) => {
      const { code, state } = c.req.valid("query");
      if (!code) return c.html(noticePage("Nothing was connected", "You can close this page."));
      const name = await linkInstallation(services, c.var.account, { code, state });
      return c.html(
        noticePage("Tarnwick is in your Slack", `${name} is connected. You can close this page.`),
      );
    });
  },
};
