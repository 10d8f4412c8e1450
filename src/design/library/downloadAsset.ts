import type { DesignAsset } from "../../lib/design/records.ts";
import { getFileDownloadUrl } from "../../services/controlPlane/files.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

/** The system's browser shows or saves it. */
export const downloadAsset = async ({ file_id }: Pick<DesignAsset, "file_id">): Promise<void> =>
  openExternalUrl(await getFileDownloadUrl(file_id));
