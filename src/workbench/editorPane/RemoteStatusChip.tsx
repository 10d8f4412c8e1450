/*
 * Shows the remote connection as an entry of the status bar, with a menu to manage it. It follows
 * the stored connection and draws itself anew when that changes.
 */
import { HostMenuRows } from "../../app/hostMenu/HostMenuRows.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useStored } from "../../app/useStored.ts";
import { getRemoteConnection, onRemoteConnectionChanged } from "../../services/remote/index.ts";
import { StatusMenu } from "./StatusMenu.tsx";

/** The other computer that the window works on; nothing on this one. */
export function RemoteStatusChip() {
  const connection = useStored(onRemoteConnectionChanged, getRemoteConnection);
  if (!connection) return null;
  // A connection can be there without a tunnel. The chip then stays, marked as a warning, and its
  // menu can still be opened while the window reconnects.
  const { target, tunnel } = connection;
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
      {(close) => <HostMenuRows connection={connection} close={close} />}
    </StatusMenu>
  );
}
