/** What was made or uploaded, and the brand kits. */
import type { BrandKit, DesignAsset, StudioReply, Visibility } from "../../lib/design/records.ts";
import { designRequest } from "../client.ts";
import { assetsOf } from "../studio/client.ts";

export type AssetScope = "mine" | "workspace";

export const isImageAsset = ({ kind }: Pick<DesignAsset, "kind">): boolean => !kind || kind === "image";

export const listDesignAssets = async (scope: AssetScope): Promise<DesignAsset[]> =>
  (await designRequest<{ assets: DesignAsset[] }>(`/assets?scope=${scope}`)).assets;

const assetPath = (id: string) => `/assets/${encodeURIComponent(id)}`;

export const setAssetVisibility = (id: string, visibility: Visibility): Promise<void> =>
  designRequest(assetPath(id), { method: "PATCH", body: { visibility } });
export const setAssetLicense = (id: string, license: DesignAsset["license"]): Promise<void> =>
  designRequest(assetPath(id), { method: "PATCH", body: { license } });
export const deleteDesignAsset = (id: string): Promise<void> =>
  designRequest(assetPath(id), { method: "DELETE" });

/** Makes an uploaded picture, once its check has passed, an asset of the library. */
export const importStudioFile = (file_id: string): Promise<DesignAsset> =>
  designRequest("/studio/import", { method: "POST", body: { file_id } });

export const listBrandKits = (): Promise<{ kits: BrandKit[]; can_edit: boolean }> =>
  designRequest("/brand-kits");

/** `read`: the kit as it was when the changes began; without it, a new one. */
export const saveBrandKit = (fields: Omit<BrandKit, "id">, read: BrandKit | undefined): Promise<BrandKit> =>
  read
    ? designRequest(`/brand-kits/${encodeURIComponent(read.id)}`, {
        method: "PATCH",
        body: { ...fields, read },
      })
    : designRequest("/brand-kits", { method: "POST", body: fields });

export interface ImageGenerationRequest {
  prompt: string;
  size: string;
  n: number;
  brand_kit_id: string | null;
  /** The kit is always named. */
  use_default_kit: false;
}

/** Several pictures may take minutes, longer than the shell waits. */
export async function generateImages(body: ImageGenerationRequest): Promise<DesignAsset[]> {
  const request = { method: "POST", body, transport: fetch } as const;
  return assetsOf(await designRequest<StudioReply>("/images", request));
}
