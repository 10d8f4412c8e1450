/*
 * Lets managers register assets, assign them and relate them to each other, and lets everybody
 * list assets. A shared check guards all paths below a single asset, while creating one checks the
 * role itself. Handlers turn an id into an asset of the caller's workspace before they pass it on,
 * because the functions for links don't check the workspace again.
 */
import { z } from "zod";
import { ASSET_STATUSES, type ItAssetDetails } from "../../../src/lib/manage/assets.ts";
import type { App, Services } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { applyChange } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import {
  ASSET_RELATIONS,
  type AssetChanges,
  type AssetRelation,
  changeAsset,
  createAsset,
  linkAssets,
  listAssets,
  listImpact,
  listLinks,
  requireAsset,
  unlinkAssets,
} from "./assets.ts";

const newAsset = z.object({
  tag: z.string().trim().min(1, "Give the asset a tag.").max(60, "The tag is too long."),
  name: z.string().trim().min(1, "Say what it is.").max(200, "The name is too long."),
});
const assetStatus = z.enum(ASSET_STATUSES.map(([id]) => id));
/**
 * `assigned_user_id` takes only a string, so taking an asset back from its holder is asked for
 * with `unassign`. In `read` null is allowed, as nobody may have held the asset when it was read.
 */
const changes = z.object({
  status: assetStatus.optional(),
  assigned_user_id: z.string().optional(),
  unassign: z.literal(true).optional(),
  read: z.object({ status: assetStatus, assigned_user_id: z.string().nullable() }).partial().optional(),
});
const newLink = z.object({
  to_asset_id: z.string(),
  kind: z.enum(Object.keys(ASSET_RELATIONS) as AssetRelation[]),
});

/** Managers look after the assets; everybody else sees their own in the list. */
export function mountAssets(app: App, { db }: Services): void {
  app.get("/v1/manage/it/assets", (c) =>
    c.json({
      assets: listAssets(db, c.var.account, c.req.query("q")),
      can_edit: can(db, c.var.account, "manager"),
    }),
  );

  app.use("/v1/manage/it/assets/:id/*", async (c, next) => {
    requireRole(db, c.var.account, "manager");
    await next();
  });

  app.post("/v1/manage/it/assets", valid("json", newAsset), (c) => {
    // The path has no `:id`, so the check above doesn't reach it.
    requireRole(db, c.var.account, "manager");
    const { tag, name } = c.req.valid("json");
    createAsset(db, c.var.account, tag, name);
    return c.json({}, 201);
  });

  app.get("/v1/manage/it/assets/:id", (c) => {
    const asset = requireAsset(db, c.var.account, c.req.param("id"));
    return c.json({
      ...asset,
      links: listLinks(db, asset.id),
      impact: listImpact(db, asset.id),
    } satisfies ItAssetDetails);
  });

  app.patch("/v1/manage/it/assets/:id", valid("json", changes), (c) => {
    const { unassign, ...given } = c.req.valid("json");
    const { id, status, assigned_user_id } = requireAsset(db, c.var.account, c.req.param("id"));
    // Spread last, so `unassign` wins if a new holder is sent along with it.
    const change = { ...given, ...(unassign && { assigned_user_id: null }) };
    changeAsset(db, c.var.account, id, applyChange<AssetChanges>({ status, assigned_user_id }, change));
    return c.json({});
  });

  app.post("/v1/manage/it/assets/:id/links", valid("json", newLink), (c) => {
    const { account } = c.var;
    const { to_asset_id, kind } = c.req.valid("json");
    // Both ends are looked up for the account, so an asset can't be linked to one of another
    // workspace.
    linkAssets(
      db,
      requireAsset(db, account, c.req.param("id")),
      requireAsset(db, account, to_asset_id),
      kind,
    );
    return c.json({}, 201);
  });

  app.delete("/v1/manage/it/assets/:id/links/:link", (c) => {
    unlinkAssets(db, requireAsset(db, c.var.account, c.req.param("id")), c.req.param("link"));
    return c.body(null, 204);
  });
}
