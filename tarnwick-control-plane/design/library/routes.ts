/*
 * Serves the library's brand kits and assets, and ties the library to file access and to the
 * clock. Schemas check the input before a handler runs; the handler then checks rights and calls
 * the function that reads or writes. Kits are changed by managers, assets by their owners.
 */
import { z } from "zod";
import { ASSET_LICENSES } from "../../../src/lib/design/records.ts";
import type { Group } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { applyChange, withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import {
  assetMigrations,
  changeAsset,
  deleteAsset,
  isInLibrary,
  listAssets,
  removeUnshown,
  requireOwnAsset,
} from "./assets.ts";
import { brandKitMigrations, listKits, requireKit, saveKit } from "./brandKits.ts";

/**
 * Names are trimmed before their length is checked, so one of spaces only is refused. Colors are
 * stored in capitals: "#0b1f3a" becomes "#0B1F3A". Changes use the same rules with every field
 * optional.
 */
const kitFields = z.object({
  name: z.string().trim().min(1, "Give the kit a name.").max(80),
  colors: z
    .array(
      z
        .string()
        .regex(/^#[0-9A-Fa-f]{6}$/, "A color looks like #0B1F3A.")
        .toUpperCase(),
    )
    .max(50),
  fonts: z.array(z.string().trim().min(1).max(60)).max(50),
  voice: z.string().max(2000),
  is_default: z.boolean(),
});
const assetChange = z.object({
  visibility: z.enum(["private", "workspace"]).optional(),
  license: z.enum(ASSET_LICENSES).optional(),
});
const scope = z.object({ scope: z.enum(["mine", "workspace"]).default("mine") });

export const libraryPart: Group = {
  migrations: [assetMigrations, brandKitMigrations],
  mount(app, services) {
    const { db, files, clock } = services;
    // Gives readers of an asset a way to its file, even when the file itself is private.
    files.allowReading("design-library", (account, fileId) => isInLibrary(db, account, fileId));
    clock.define("design-deleted", async () => removeUnshown(services));
    // Runs at 35 minutes past every hour, so a file that nothing shows any more may stay for up to
    // an hour.
    clock.every("design-deleted", "all", "35 * * * *");

    app.get("/v1/design/brand-kits", (c) =>
      c.json({ kits: listKits(db, c.var.account), can_edit: can(db, c.var.account, "manager") }),
    );
    app.post("/v1/design/brand-kits", valid("json", kitFields), (c) => {
      requireRole(db, c.var.account, "manager");
      return c.json(saveKit(db, c.var.account, c.req.valid("json")), 201);
    });
    app.patch("/v1/design/brand-kits/:id", valid("json", withRead(kitFields.partial())), (c) => {
      const kit = requireKit(db, c.var.account, c.req.param("id"));
      requireRole(db, c.var.account, "manager");
      // The id is kept apart, so that only the kit's fields are joined with the change.
      const { id, ...now } = kit;
      return c.json(saveKit(db, c.var.account, { id, ...applyChange(now, c.req.valid("json")) }));
    });

    app.get("/v1/design/assets", valid("query", scope), (c) =>
      c.json({ assets: listAssets(db, c.var.account, c.req.valid("query").scope) }),
    );
    app.patch("/v1/design/assets/:id", valid("json", assetChange), (c) => {
      // `changeAsset` isn't told who asks, so ownership has to be settled before it is called. The
      // same goes for `deleteAsset` below.
      requireOwnAsset(db, c.var.account, c.req.param("id"));
      changeAsset(db, c.req.param("id"), c.req.valid("json"));
      return c.json({});
    });
    app.delete("/v1/design/assets/:id", (c) => {
      requireOwnAsset(db, c.var.account, c.req.param("id"));
      deleteAsset(services, c.req.param("id"));
      return c.body(null, 204);
    });
  },
};
