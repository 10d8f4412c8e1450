/*
 * Draws the head of the editor and keeps it in step with the session, reading the name, the save
 * state, the visibility and the peers from the session's stores. A new name goes into the document
 * with each change of the field. Sharing and the template mark work the other way round: the cloud
 * is asked first, and the session changes only with its answer.
 */
import { Button, IconButton } from "../../../../app/controls/Button.tsx";
import { LivePresence } from "../../../../app/suite/LivePresence.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import { MAX_TITLE } from "../../../../lib/design/layers/index.ts";
import { CommentsButton } from "../../../comments/CommentsButton.tsx";
import { setBoardTemplate, setBoardVisibility } from "../../client.ts";
import { PEER_LIGHTNESS } from "../canvas/PeerMarks.tsx";
import { useBoardSession } from "../SessionContext.ts";
import type { BoardSaveState } from "../session/autosave.ts";
import { BrandCheckButton } from "./BrandCheckButton.tsx";
import { ExportMenu } from "./ExportMenu.tsx";
import { VersionsButton } from "./VersionsButton.tsx";
import "./boardBars.css";

/**
 * Typed as a full record, so a new save state without a text doesn't compile. The same keys end up
 * in the class name of the label.
 */
const SAVE_TEXTS: Record<BoardSaveState, string> = {
  saved: "Saved",
  saving: "Saving…",
  dirty: "Edited",
  stale: "Out of date",
};

/** What concerns the board as a whole. */
export function BoardToolbar({ onClose }: { onClose(): void }) {
  const session = useBoardSession();
  const { document, record, live, saving } = session;
  const title = useSelected(document, (board) => board.title);
  const save = useSelected(saving, (state) => state.save);
  // Decides three things: whether the peers are shown, what the share button says and which way it
  // switches.
  const isShared = useSelected(record, ({ visibility }) => visibility === "workspace");
  // A record without `is_own` counts as the user's own; only an explicit false hides the share
  // button.
  const isOwn = useSelected(record, ({ is_own = true }) => is_own);
  const { isOpen, peers } = useSelected(live, (state) => state);
  return (
    <header className="board-bar">
      <IconButton icon="chevron-left" label="All boards" onClick={onClose} />
      <input
        className="board-title"
        aria-label="Board name"
        maxLength={MAX_TITLE}
        value={title}
        onChange={({ target }) => document.rename(target.value)}
        onKeyDown={({ key, currentTarget }) => {
          // The name has already reached the document while it was typed, so Enter has nothing to
          // submit and merely leaves the field.
          if (key === "Enter") currentTarget.blur();
        }}
      />
      <span className={`board-save is-${save}`} role="status">
        {SAVE_TEXTS[save]}
      </span>
      <div className="board-bar-end">
        {isShared && <LivePresence what="board" isOpen={isOpen} peers={peers} lightness={PEER_LIGHTNESS} />}
        <VersionsButton />
        <BrandCheckButton />
        <TemplateButton />
        <CommentsButton comments={session.comments} />
        <ExportMenu />
        {isOwn && (
          <Button
            onClick={() =>
              session.attempt(async () => {
                // Asks for the opposite of what is shown: a board with "workspace" becomes
                // "private", and one with any other visibility becomes "workspace".
                const { visibility } = await setBoardVisibility(
                  session.id,
                  isShared ? "private" : "workspace",
                );
                // Takes what the cloud answered, not what was asked for. If the request fails,
                // this isn't reached and the button keeps its text.
                session.setVisibility(visibility);
              })
            }
          >
            {isShared ? "Make private" : "Share with workspace"}
          </Button>
        )}
      </div>
    </header>
  );
}

/**
 * Switches the template mark on and off. Button and message both follow the answer of the cloud,
 * so a failed request changes neither.
 */
function TemplateButton() {
  const { id, record, attempt, tell } = useBoardSession();
  // A missing mark counts as "not a template", and the button then asks for true.
  const isTemplate = useSelected(record, ({ is_template }) => is_template);
  const change = () =>
    attempt(async () => {
      const { is_template } = await setBoardTemplate(id, !isTemplate);
      record.set({ is_template });
      tell(
        is_template
          ? "Saved as a template: it now appears in the gallery."
          : "Removed from the template gallery.",
      );
    });
  return (
    <Button variant="quiet" onClick={change}>
      {isTemplate ? "Remove from templates" : "Save as template"}
    </Button>
  );
}
