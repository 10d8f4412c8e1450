/*
 * Takes feedback in two ways, as JSON from the application and from a form in the browser, and
 * passes both to storeFeedback. The two share one schema for the message, so the same limits hold
 * whichever way it comes.
 */
import { html } from "hono/html";
import { z } from "zod";
import { requireSession } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { noticePage, page } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { feedbackMigrations, storeFeedback } from "./feedback.ts";

/**
 * Trimming comes before the length check, so a message of three blanks counts as empty and is
 * refused.
 */
const message = z.string().trim().min(1, "Write a message first.").max(20_000);
const body = z.object({ message, context: z.record(z.string(), z.unknown()).default({}) });

export const feedbackGroup: Group = {
  migrations: [feedbackMigrations],
  mount(app, { db }) {
    app.post("/v1/feedback", valid("json", body), (c) => {
      const { message, context } = c.req.valid("json");
      storeFeedback(db, c.var.account, message, context);
      return c.body(null, 204);
    });

    // Has to stand before the two routes below: Hono runs handlers in the order they were
    // registered, and both need the account of a session.
    app.use("/issues/*", requireSession(db));
    app.get("/issues/new", (c) =>
      c.html(
        page(
          { title: "Report an issue" },
          html`<h1>Report an issue</h1>
            <p class="muted">It goes to the owner of your workspace, who runs this control plane.</p>
            <form class="card" method="post" action="/issues/new">
              <label>What happened, and what did you expect?
                <textarea name="message" rows="8" required maxlength="20000" autofocus>${c.req.query("body") ?? ""}</textarea>
              </label>
              <button class="primary">Send</button>
            </form>`,
        ),
      ),
    );
    // The form sends no context, so the source is written here to tell such reports apart.
    app.post("/issues/new", valid("form", z.object({ message })), (c) => {
      storeFeedback(db, c.var.account, c.req.valid("form").message, { source: "issue page" });
      return c.html(noticePage("Thank you", "Your report was sent. You can close this tab."));
    });
  },
};
