import { useEffect } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { type CloudQuery, useCloudQuery } from "../../app/useCloudQuery.ts";
import type { StudioCatalog } from "../../lib/design/records.ts";
import { onMediaServerChange } from "../../services/controlPlane/mediaServer.ts";
import { getStudioCatalog } from "./client.ts";

/** What can be made. It changes as soon as another server is connected in the settings, which open over the page. */
export function useStudioCatalog(): CloudQuery<StudioCatalog> {
  const catalog = useCloudQuery(["studio"], getStudioCatalog, { refreshEvery: false });
  const latest = useLatest(catalog);
  useEffect(() => onMediaServerChange(() => void latest.current.reload()), [latest]);
  return catalog;
}
