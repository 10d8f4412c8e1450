/*
 * Draws the menu rows for a remote connection: its label and folder, what went wrong while it is
 * down, and the ways to reconnect or give it up. State comes in through the connection, and the
 * actions go to the remote service.
 */
import { pathOnHost } from "../../lib/folderAddress.ts";
import { disconnectRemoteSsh, type RemoteConnection, reconnectNow } from "../../services/remote/index.ts";
import { MenuItem, MenuLabel } from "../menu/MenuRows.tsx";
import "./hostMenu.css";

interface HostMenuRowsProps {
  connection: RemoteConnection;
  close(): void;
}

/** Why the other computer is away, and what can be done about it. */
export function HostMenuRows({ connection, close }: HostMenuRowsProps) {
  // The missing tunnel decides whether the trouble and the retry row appear; a trouble text alone,
  // with a tunnel in place, is not shown.
  const { target, folder, tunnel, trouble } = connection;
  return (
    <>
      <MenuLabel>
        {target.label} · {pathOnHost(folder)}
      </MenuLabel>
      {!tunnel && (
        <>
          {trouble && <p className="host-trouble selectable">{trouble}</p>}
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
          // This row is there with or without a tunnel, so a connection that can't be restored can
          // still be closed.
          close();
          disconnectRemoteSsh();
        }}
      />
    </>
  );
}
