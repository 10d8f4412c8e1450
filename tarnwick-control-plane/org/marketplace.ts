/*
 * Answers the application's request for a catalog with an empty one and turns suggestions for it
 * into feedback, which reaches the workspace's owners as a notice.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";
import { storeFeedback } from "./feedback.ts";

const text = z.string().trim().max(2000);
/**
 * Lengths count after trimming: " a " is one character and too short for a name.
 */
const suggestion = z.object({
  name: text.min(2),
  endpoint: text.min(1),
  homepage: text.optional(),
  reason: text.optional(),
});

export const marketplaceGroup: Group = {
  mount(app, { db }) {
    // None of its own: the application then offers its built-in catalog.
    app.get("/v1/marketplace/catalog", (c) => c.json({ plugins: [] }));
    app.post("/v1/marketplace/suggest", valid("json", suggestion), (c) => {
      const { name, endpoint, homepage, reason } = c.req.valid("json");
      // Homepage and reason may be undefined; the filter drops them, so no blank lines appear.
      const lines = [`MCP server for the marketplace: ${name}`, endpoint, homepage, reason];
      storeFeedback(db, c.var.account, lines.filter(Boolean).join("\n"), { source: "marketplace" });
      return c.body(null, 204);
    });
  },
};
