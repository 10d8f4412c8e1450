import { useQuery } from "@tanstack/react-query";
import type { DesignAsset } from "../../lib/design/records.ts";
import { getFileDownloadUrl, waitForFileScan } from "../../services/controlPlane/files.ts";

/** An address works for a day. */
const KEPT_MS = 12 * 3600_000;

/** Where an asset's file can be loaded, once its check has passed; until then, and for good if it fails, null. */
export const useAssetFileUrl = (asset: Pick<DesignAsset, "file_id" | "status">): string | null =>
  useAssetFile(asset).url;

/** The address of an asset's file, with how far the check of the file is. */
export function useAssetFile({ file_id, status }: Pick<DesignAsset, "file_id" | "status">) {
  const { data } = useQuery({
    queryKey: ["asset-file", file_id, status],
    enabled: Boolean(file_id),
    retry: false,
    networkMode: "always",
    staleTime: KEPT_MS,
    async queryFn({ signal }) {
      const now = status === "clean" ? status : (await waitForFileScan(file_id, { signal })).status;
      return { status: now, url: now === "clean" ? await getFileDownloadUrl(file_id) : null };
    },
  });
  return data ?? { status, url: null };
}
