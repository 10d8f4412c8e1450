import { getFileDownloadUrl } from "../../services/controlPlane/files.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

/** In the system's browser, which saves or shows it. */
export const openDriveFile = async (id: string): Promise<void> =>
  openExternalUrl(await getFileDownloadUrl(id));
