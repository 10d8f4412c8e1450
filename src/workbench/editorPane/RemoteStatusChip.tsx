import { Icon } from "../../app/icons/Icon.tsx";
import { MenuItem, MenuLabel } from "../../app/menu/MenuRows.tsx";
import { useStored } from "../../app/useStored.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import {
  disconnectRemoteSsh,
  getRemoteConnection,
  onRemoteConnectionChanged,
  reconnectNow,
} from "../../services/remote/index.ts";
import { StatusMenu } from "./StatusMenu.tsx";

/** The other computer that the window works on; nothing on this one. */
export function RemoteStatusChip() {
  const connection = useStored(onRemoteConnectionChanged, getRemoteConnection);
  if (!connection) return null;
  const { target, folder, tunnel, trouble } = connection;
  const { label } = target;
  return (
    <StatusMenu
      tip={tunnel ? `Connected to ${label} — click to manage` : `Connecting to ${label} again…`}
      face={
        <span className={tunnel ? "" : "is-warn"}>
          <Icon name="server" size={12} /> {tunnel ? label : `${label} · reconnecting…`}
        </span>
      }
    >
      {(close) => (
        <>
          <MenuLabel>
            {label} · {pathOnHost(folder)}
          </MenuLabel>
          {!tunnel && (
            <>
              {trouble && <p className="status-trouble selectable">{trouble}</p>}
              <MenuItem
                icon="refresh"
                label="Try Again Now"
                onClick={() => {
                  close();
                  reconnectNow();
                }}
              />
            </>
          )}
          <MenuItem
            icon="x"
            label="Close Remote Connection"
            onClick={() => {
              close();
              disconnectRemoteSsh();
            }}
          />
        </>
      )}
    </StatusMenu>
  );
}
