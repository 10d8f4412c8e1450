import { hostOfFolder } from "../lib/folderAddress.ts";
import { getHost, onOrchestratorOverrideChanged } from "../services/orchestrator/baseUrl.ts";
import { getRemoteConnection, onRemoteConnectionChanged } from "../services/remote/index.ts";
import { useStored } from "./useStored.ts";

/** The computer of a folder when nothing can be done there now, since it isn't connected; else "". */
export function useAwayHost(folder: string | undefined): string {
  const connected = useStored(onOrchestratorOverrideChanged, getHost);
  const host = hostOfFolder(folder ?? "");
  return host === connected ? "" : host;
}

/** The other computer that a folder lies on, "" on this one; and whether the connection is being brought back. */
export function useHost(folder: string | undefined): { host: string; isComingBack: boolean } {
  const connection = useStored(onRemoteConnectionChanged, getRemoteConnection);
  const host = hostOfFolder(folder ?? "");
  return { host, isComingBack: connection?.target.label === host && !connection.tunnel };
}
