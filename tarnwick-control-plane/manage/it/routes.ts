import { z } from "zod";
import type { Group } from "../../shared/group.ts";
import { valid } from "../../shared/validation.ts";
import { requirePresent } from "../../spaces/messages.ts";
import { createIssue, issueMigrations } from "./issues.ts";
import { createProject, listProjects, projectMigrations } from "./projects.ts";

const newProject = z.object({
  key: z
    .string()
    .trim()
    .regex(/^[A-Za-z0-9]{1,10}$/, "The key takes 1 to 10 letters and digits."),
  name: z.string().trim().min(1, "Give the project a name.").max(120, "The name is too long."),
});
const newIssue = z.object({
  project_id: z.string(),
  title: z.string().trim().min(1, "Give the issue a title.").max(200, "The title is too long."),
  description: z.string().max(21_000, "The description is too long.").default(""),
  /** The message in Spaces that it is made of. */
  from_message_id: z.int().optional(),
});

export const itGroup: Group = {
  migrations: [projectMigrations, issueMigrations],
  mount(app, { db }) {
    app.get("/v1/manage/it/projects", (c) => c.json({ projects: listProjects(db, c.var.account) }));
    app.post("/v1/manage/it/projects", valid("json", newProject), (c) => {
      const { key, name } = c.req.valid("json");
      return c.json(createProject(db, c.var.account, key, name), 201);
    });
    app.post("/v1/manage/it/issues", valid("json", newIssue), (c) => {
      const { account } = c.var;
      const { from_message_id, ...issue } = c.req.valid("json");
      if (from_message_id !== undefined) {
        const message = requirePresent(db, account, from_message_id);
        const place = message.channel_name ? `#${message.channel_name}` : "a direct message";
        const source = `From ${message.author} in ${place}, ${message.created_at.slice(0, 10)}:\n\n${message.body}`;
        issue.description = [issue.description, source].filter(Boolean).join("\n\n");
      }
      return c.json(createIssue(db, account, issue), 201);
    });
  },
};
