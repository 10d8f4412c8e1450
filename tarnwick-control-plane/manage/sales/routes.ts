import { z } from "zod";
import type { Group } from "../../shared/group.ts";
import { valid } from "../../shared/validation.ts";
import { captureEmail, salesMigrations } from "./contacts.ts";

const capturedEmail = z.object({
  email: z.email("This isn't a mail address."),
  name: z.string().max(200).default(""),
  subject: z.string().max(1000).default(""),
  excerpt: z.string().max(600).default(""),
  direction: z.enum(["sent", "received"]),
});

export const salesGroup: Group = {
  migrations: [salesMigrations],
  mount(app, { db }) {
    app.post("/v1/manage/sales/capture", valid("json", capturedEmail), (c) =>
      c.json(captureEmail(db, c.var.account, c.req.valid("json"))),
    );
  },
};
