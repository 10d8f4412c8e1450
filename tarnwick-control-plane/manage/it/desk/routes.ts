/*
 * Two routes read and save the service desk settings of one project. Both look up the project for
 * the account first and answer through the same helper, which reads the stored desk anew, so a
 * save returns what the database now holds. Saving also needs the manager role.
 */
import type { ServiceDesk } from "../../../../src/lib/manage/desk.ts";
import type { ItProject } from "../../../../src/lib/manage/it.ts";
import type { Account } from "../../../accounts/accounts.ts";
import { requireAgent } from "../../../agent-team/agents.ts";
import type { App, Services } from "../../../group.ts";
import { can, requireRole } from "../../../rights/roles.ts";
import { joinChanges, withRead } from "../../../shared/joinChanges.ts";
import { valid } from "../../../shared/validation.ts";
import { requireProject } from "../projects.ts";
import { addressOf, deskSettings, readDesk, requireMailbox, saveDesk } from "./settings.ts";

export function mountDesk(app: App, services: Services): void {
  const { db, mail } = services;
  const reply = (account: Account, project: ItProject): ServiceDesk => {
    // The project id and the desk's name stay out of the answer; the name shows only as part of
    // the address.
    const { projectId: _, name: _name, ...settings } = readDesk(db, project.id);
    return {
      ...settings,
      address: settings.enabled ? addressOf(services, readDesk(db, project.id)) : "",
      has_mailbox: mail.ready,
      can_edit: can(db, account, "manager"),
    };
  };

  app.get("/v1/manage/it/projects/:id/desk", (c) => {
    const project = requireProject(db, c.var.account, c.req.param("id"));
    return c.json(reply(c.var.account, project));
  });

  app.put("/v1/manage/it/projects/:id/desk", valid("json", withRead(deskSettings)), (c) => {
    const project = requireProject(db, c.var.account, c.req.param("id"));
    requireRole(db, c.var.account, "manager");
    const { read, ...sent } = c.req.valid("json");
    // Parsing the stored desk drops `projectId`, `name` and `unread`, which the schema doesn't
    // know, so they can't end up in the saved settings JSON.
    const settings = joinChanges(read, deskSettings.parse(readDesk(db, project.id)), sent);
    // Only the step from off to on needs a mailbox. A desk that is already on can still be edited
    // while mail isn't ready.
    if (settings.enabled && !readDesk(db, project.id).enabled) requireMailbox(services);
    if (settings.first_responder_agent_id) requireAgent(db, c.var.account, settings.first_responder_agent_id);
    saveDesk(db, project, settings);
    return c.json(reply(c.var.account, project));
  });
}
