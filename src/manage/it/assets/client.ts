import { manageRequest } from "../../../services/controlPlane/manage.ts";

export const ASSET_STATUSES = [
  ["in_use", "In use"],
  ["in_stock", "In stock"],
  ["repair", "In repair"],
  ["retired", "Retired"],
  ["lost", "Lost"],
] as const;
export type AssetStatus = (typeof ASSET_STATUSES)[number][0];

/** What a user may say about two assets. */
export const CHOSEN_RELATIONS = [
  ["depends_on", "depends on"],
  ["runs_on", "runs on"],
  ["installed_on", "is installed on"],
  ["part_of", "is part of"],
  ["connects_to", "connects to"],
] as const;

/** With what the same is called from the other end. */
export const ASSET_RELATION_LABELS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(CHOSEN_RELATIONS),
  needed_by: "is needed by",
  hosts: "hosts",
  has_installed: "has installed",
  contains: "contains",
};

export interface ItAsset {
  id: string;
  /** "LAPTOP-0042" */
  tag: string;
  name: string;
  serial: string;
  status: AssetStatus;
  /** Who holds it. */
  assigned_user_id: string | null;
}

export interface ItAssetDetails extends ItAsset {
  links: { id: string; kind: string; asset: Pick<ItAsset, "tag" | "name"> }[];
  /** What fails when this one does. */
  impact: Pick<ItAsset, "tag">[];
}

export type AssetChange =
  | { assigned_user_id: string; status: "in_use" }
  | { unassign: true; status: "in_stock" }
  | { status: AssetStatus };

const part = encodeURIComponent;
const assetPath = (id: string) => `/it/assets/${part(id)}`;

export const listItAssets = (search = "") =>
  manageRequest<{ assets: ItAsset[]; can_edit: boolean }>(`/it/assets${search && `?q=${part(search)}`}`);
export const createItAsset = (asset: Pick<ItAsset, "tag" | "name">) =>
  manageRequest("/it/assets", { method: "POST", body: asset });
export const getItAsset = (id: string) => manageRequest<ItAssetDetails>(assetPath(id));
export const updateItAsset = (id: string, change: AssetChange) =>
  manageRequest(assetPath(id), { method: "PATCH", body: change });
export const linkItAssets = (id: string, otherId: string, kind: string) =>
  manageRequest(`${assetPath(id)}/links`, { method: "POST", body: { to_asset_id: otherId, kind } });
export const unlinkItAssets = (id: string, linkId: string) =>
  manageRequest(`${assetPath(id)}/links/${part(linkId)}`, { method: "DELETE" });
