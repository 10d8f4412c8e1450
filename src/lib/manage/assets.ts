/** Devices and systems, as the application and the control plane exchange them. */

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

/** What a change was based on. */
export type AssetRead = Pick<ItAsset, "status" | "assigned_user_id">;

export type AssetChange =
  | { assigned_user_id: string; status: "in_use" }
  | { unassign: true; status: "in_stock" }
  | { status: AssetStatus };
