/*
 * Requests for assets and for the links between them. Listing and creating use the collection
 * path, everything else builds on assetPath, which encodes the id.
 */
import type { AssetChange, AssetRead, ItAsset, ItAssetDetails } from "../../../lib/manage/assets.ts";
import { manageRequest } from "../../../services/controlPlane/manage.ts";

const part = encodeURIComponent;
const assetPath = (id: string) => `/it/assets/${part(id)}`;

export const listItAssets = (search = "") =>
  manageRequest<{ assets: ItAsset[]; can_edit: boolean }>(`/it/assets${search && `?q=${part(search)}`}`);
export const createItAsset = (asset: Pick<ItAsset, "tag" | "name">) =>
  manageRequest("/it/assets", { method: "POST", body: asset });
export const getItAsset = (id: string) => manageRequest<ItAssetDetails>(assetPath(id));
/**
 * The earlier state travels under its own key, next to the changed fields and not mixed with them.
 */
export const updateItAsset = (id: string, change: AssetChange, read: AssetRead) =>
  manageRequest(assetPath(id), { method: "PATCH", body: { ...change, read } });
/**
 * The asset in the path is the one the relation starts from; the other goes into the body.
 */
export const linkItAssets = (id: string, otherId: string, kind: string) =>
  manageRequest(`${assetPath(id)}/links`, { method: "POST", body: { to_asset_id: otherId, kind } });
export const unlinkItAssets = (id: string, linkId: string) =>
  manageRequest(`${assetPath(id)}/links/${part(linkId)}`, { method: "DELETE" });
