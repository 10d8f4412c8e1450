/*
 * Lists the saved versions of the board in a dialog and puts a chosen one in place of the open
 * board. The list is fetched on each click on the button, and the dialog exists only while there
 * is a list.
 */
import { useState } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { Modal } from "../../../../app/controls/Modal.tsx";
import { VersionHistory } from "../../../../app/suite/VersionHistory.tsx";
import { type BoardVersion, listBoardVersions, restoreBoardVersion } from "../../client.ts";
import { useBoardSession } from "../SessionContext.ts";

/** Earlier states of the board as they were saved, to go back to. */
export function VersionsButton() {
  const { id, attempt, replace, requireSaved } = useBoardSession();
  const [versions, setVersions] = useState<BoardVersion[] | null>(null);
  const restore = ({ version }: BoardVersion) =>
    attempt(async () => {
      // What is restored can then be taken back, too.
      await requireSaved("restored");
      // The base version that `replace` offers is ignored, since the request names the version to
      // go back to.
      await replace(() => restoreBoardVersion(id, version));
      // Reached only on success; after a failure the dialog stays open with its list, and another
      // try is possible.
      setVersions(null);
    });
  return (
    <>
      <Button variant="quiet" onClick={() => attempt(async () => setVersions(await listBoardVersions(id)))}>
        History
      </Button>
      {versions && (
        <Modal title="Version history" onClose={() => setVersions(null)}>
          <VersionHistory versions={versions} emptyText="No earlier versions yet." onRestore={restore}>
            {({ layers, created_at }) =>
              `${layers} layers${created_at ? ` · ${new Date(created_at).toLocaleString()}` : ""}`
            }
          </VersionHistory>
        </Modal>
      )}
    </>
  );
}
