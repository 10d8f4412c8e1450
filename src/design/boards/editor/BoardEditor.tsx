/*
 * Loads a board by its id, opens a session on it and draws the editor around that session. Until
 * the session exists there is only the way back, with an error or a waiting text below it.
 * Afterwards the session is shared through the context, so that bars, canvas and panels need no
 * props for it. Leaving first waits for the last save and then calls `onClose`; the clean-up of
 * the loading effect closes the session itself.
 */
import { useEffect, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { showToast } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useSelected } from "../../../app/useSelected.ts";
import { keepAsking } from "../../../services/controlPlane/keepAsking.ts";
import { listBrandKits } from "../../library/client.ts";
import { getBoard } from "../client.ts";
import { addBoardFonts } from "../fonts.ts";
import { BoardToolbar } from "./bars/BoardToolbar.tsx";
import { ToolsBar } from "./bars/ToolsBar.tsx";
import { BoardCanvas } from "./canvas/BoardCanvas.tsx";
import { BoardComments } from "./panels/BoardComments.tsx";
import { BoardPropertiesPanel } from "./panels/BoardPropertiesPanel.tsx";
import { LayersList } from "./panels/LayersList.tsx";
import { SessionContext, useBoardSession } from "./SessionContext.ts";
import { type BoardSession, openBoardSession } from "./session/boardSession.ts";
import "./boardEditor.css";

interface BoardEditorProps {
  id: string;
  /**
   * Called at once while the board is still loading, but only after the last save has ended when
   * it is open.
   */
  onClose(): void;
}

/** One board, edited alone or together. */
export function BoardEditor({ id, onClose }: BoardEditorProps) {
  const { session, error } = useOpenBoard(id);
  if (!session)
    return (
      <div className="board-editor">
        <header className="board-bar">
          <IconButton icon="chevron-left" label="All boards" onClick={onClose} />
        </header>
        {error ? <SuiteError text={error} /> : <EmptyState title="Opening…" />}
      </div>
    );
  return (
    <SessionContext value={session}>
      <div className="board-editor">
        <BoardToolbar onClose={() => leave(session, onClose)} />
        <ToolsBar />
        <Notices />
        <div className="board-areas">
          <LayersList />
          <BoardCanvas />
          <BoardComments />
          <BoardPropertiesPanel />
        </div>
      </div>
    </SessionContext>
  );
}

/** Once all is stored, so that the list shows the board as it is now. */
async function leave(session: BoardSession, onClose: () => void): Promise<void> {
  // What can't be stored waits, which is said when the editor has gone.
  await session.saving.finish().catch(() => {});
  // Reached after a failed save too, because the rejection is swallowed above; otherwise a board
  // that can't be stored could never be left.
  onClose();
}

/**
 * Shown as a toast, since the notices inside the editor are no longer drawn by then.
 */
const UNSAVED =
  "Your last changes to the board couldn't be saved. They wait on this computer until you open it again.";

/** Null until the board is there. */
function useOpenBoard(id: string): { session: BoardSession | null; error: string | null } {
  const [opened, setOpened] = useState<BoardSession | null>(null);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    // Kept beside the state for the clean-up, which closes the session that this very run opened.
    // The `opened` that it would see is the one from the render in which the effect began, before
    // the board came.
    let session: BoardSession | null = null;
    addBoardFonts();
    const giveUp = keepAsking(
      () => getBoard(id),
      (board) => {
        session = openBoardSession(board);
        setOpened(session);
      },
      setError,
    );
    return () => {
      giveUp();
      // There is no session to close if the user left before the board arrived.
      session?.close().catch(() => showToast(UNSAVED));
      // With another id the component stays mounted, so the old board and its error must go before
      // the next one is loaded.
      setOpened(null);
      setError(null);
    };
  }, [id]);
  // Runs after opening, so the editor never waits for the brand kits. The default kit wins, then
  // the first one: of A and B with B as default, B's colours are taken; with no default, A's; with
  // no kits at all, an empty list. If the request fails, the session's brand is left as it was.
  useEffect(() => {
    if (!opened) return;
    // Without a kit, new layers have the usual colours.
    listBrandKits().then(
      ({ kits }) =>
        opened.brand.set({ colors: (kits.find((kit) => kit.is_default) ?? kits[0])?.colors ?? [] }),
      () => {},
    );
  }, [opened]);
  return { session: opened, error };
}

/** What the last actions led to. */
function Notices() {
  const { notices, saving, attempt, reload } = useBoardSession();
  const { note, error } = useSelected(notices, (state) => state);
  // Reloading is offered only when an error is shown and the board is out of date; for other
  // errors the text stands alone.
  const isStale = useSelected(saving, ({ save }) => save === "stale");
  // An empty text counts as no notice, which is how the bars clear an earlier error: they set it
  // to "".
  if (!note && !error) return null;
  return (
    <div className="board-notices">
      {note && <p role="status">{note}</p>}
      <SuiteError text={error || null} />
      {error && isStale && <Button onClick={() => attempt(reload)}>Reload</Button>}
    </div>
  );
}
