/*
 * Shows the ways to start a board above a list of the boards in the chosen scope. A brief and a
 * click on a template both go through one shared action, whose busy state disables the two of them
 * together, and the new board's id then goes to onOpen. Deleting goes through the list's own query
 * instead. One error line serves everything: a failed creation comes first, then the templates,
 * then the boards.
 */
import { useMemo, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../../app/suite/SuiteTabs.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { Board, BoardSummary, BoardTemplate } from "../../../lib/design/records.ts";
import {
  type BoardScope,
  createBoard,
  deleteBoard,
  generateBoard,
  listBoards,
  listBoardTemplates,
} from "../client.ts";
import { boardToSvg } from "../export/svg.ts";
import { BriefForm } from "./BriefForm.tsx";
import "./boardList.css";

interface BoardListProps {
  onOpen(id: string): void;
}

/**
 * Pairs of the value that listBoards takes and the label on the tab.
 */
const SCOPES = [
  ["mine", "My boards"],
  ["workspace", "Shared with the workspace"],
] as const;

/** Ways to a new board, and the boards that there are. */
export function BoardList({ onOpen }: BoardListProps) {
  const [scope, setScope] = useState<BoardScope>("mine");
  // The scope is part of the key, so that the results for the two tabs aren't mistaken for each
  // other.
  const boards = useCloudQuery(["boards", scope], () => listBoards(scope));
  const templates = useCloudQuery(["board-templates"], listBoardTemplates, { refreshEvery: false });
  const creation = useAction();
  // onOpen is reached only when `work` has resolved; if it rejects, there is no id to open. The
  // promise of run is returned because BriefForm waits for its answer to decide whether to clear
  // the text.
  const create = (work: () => Promise<Board>) => creation.run(async () => onOpen((await work()).id));
  const remove = async ({ id, title }: BoardSummary) => {
    const question = { title: `Delete “${title}”?`, confirmLabel: "Delete", danger: true };
    // Nothing is deleted unless the question is answered with yes.
    if (await confirmAction(question)) await boards.act(() => deleteBoard(id));
  };
  return (
    <div className="boards">
      <BriefForm
        templates={templates.data ?? []}
        isBusy={creation.busy}
        onSubmit={(brief) => create(() => generateBoard(brief))}
      />
      <section>
        <h3>Start from a template</h3>
        <p className="suite-hint">Templates use your default brand kit's colours and fonts.</p>
        <ul className="board-templates">
          {templates.data?.map((template) => (
            <li key={template.id}>
              <TemplateButton
                template={template}
                disabled={creation.busy}
                onClick={() => void create(() => createBoard(template.id))}
              />
            </li>
          ))}
        </ul>
      </section>
      <SuiteError text={creation.error ?? templates.error ?? boards.error} />
      <section>
        <SuiteTabs label="Boards" tabs={SCOPES} value={scope} onChange={setScope} />
        {boards.data?.length === 0 && <EmptyState icon="palette" title="No boards yet." />}
        <ul className="board-rows">
          {boards.data?.map((board) => (
            <li key={board.id}>
              <button type="button" className="board-open" onClick={() => onOpen(board.id)}>
                {board.title}
              </button>
              <span className="suite-hint">
                {board.width} × {board.height} · {board.layers} layers
                {board.visibility === "workspace" && " · shared"}
              </span>
              <Button variant="quiet" aria-label={`Delete ${board.title}`} onClick={() => remove(board)}>
                Delete
              </Button>
            </li>
          ))}
        </ul>
      </section>
    </div>
  );
}

interface TemplateButtonProps {
  template: BoardTemplate;
  disabled: boolean;
  onClick(): void;
}

/**
 * A template as a small picture with its name and size. `rest` hands disabled and onClick straight
 * to the button.
 */
function TemplateButton({ template, ...rest }: TemplateButtonProps) {
  const { name, width, height, drawn } = template;
  // The SVG is built again only when the drawing or its size changes, not whenever the list
  // renders. It has to be encoded, since a bare # from a colour would end the data URL. The empty
  // map means that image layers appear as grey boxes. Without `drawn` there is no picture, and an
  // empty shape stands in.
  const picture = useMemo(
    () =>
      drawn && `data:image/svg+xml,${encodeURIComponent(boardToSvg({ width, height, ...drawn }, new Map()))}`,
    [drawn, width, height],
  );
  // The longer side fills the frame and the ratio gives the other: 1920 × 1080 gets a width of
  // 100%, 1080 × 1350 a height of 100%. A square takes the height.
  const shape = { aspectRatio: `${width} / ${height}`, [width > height ? "width" : "height"]: "100%" };
  return (
    <button type="button" {...rest}>
      <span className="board-shape">
        {picture ? <img src={picture} alt="" style={shape} /> : <span style={shape} />}
      </span>
      <strong>{name}</strong>
      <span className="suite-hint">
        {width} × {height}
      </span>
    </button>
  );
}
