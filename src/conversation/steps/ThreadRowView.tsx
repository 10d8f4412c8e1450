/*
 * Picks the view for one row of a turn. A row that carries a card goes to the view for that card's
 * kind; otherwise the row's type decides between prose, a thought, a system note, a file change
 * and the general action line. The action line and the file change both ask the same helper
 * whether the step went wrong, so that verb, colour and label agree.
 */
import { memo } from "react";
import { Codicon, type CodiconName } from "../../app/icons/Codicon.tsx";
import { CODICON_PATHS } from "../../app/icons/codiconPaths.ts";
import { McpLogo } from "../../app/icons/McpLogo.tsx";
import { MarkdownView } from "../answer/AnswerMarkdown.tsx";
import { RequestCardView } from "../cards/RequestCardView.tsx";
import { progressiveVerb } from "../rows/toolCall.ts";
import type { ThreadCard, ThreadRow } from "../rows/types.ts";
import { FileChangeRow } from "./FileChangeRow.tsx";
import { FileChip, SymbolChip } from "./FileChip.tsx";
import { SubAgentCard } from "./SubAgentCard.tsx";
import { TerminalBlock } from "./TerminalBlock.tsx";
import { ThinkingBlock } from "./ThinkingBlock.tsx";
import { TodoList } from "./TodoList.tsx";
import { ToolScreenshots } from "./ToolScreenshots.tsx";
import "./threadRow.css";

interface Props {
  row: ThreadRow;
  /** The turn goes on. */
  active?: boolean;
  /** Other rows follow. */
  superseded?: boolean;
  /**
   * How many like steps this one row stands for. Above 1, the action line ends in a count such as
   * ×3.
   */
  repeat?: number;
  /** Shows all that it holds, since a search has led here. */
  found?: boolean;
}

/**
 * Being memoized, it draws again only when a prop is a different value, so a changed row has to
 * arrive as a new object.
 */
export const ThreadRowView = memo((props: Props) => {
  const { row, active = false, superseded = false, repeat = 1, found = false } = props;
  // Comes before the switch, so a card wins over whatever type the row has. A card with other rows
  // after it no longer counts as active, even while the turn goes on.
  if (row.card) return <CardRow card={row.card} active={active && !superseded} found={found} />;
  switch (row.type) {
    case "text":
      return <MarkdownView text={row.text} />;
    // The block stays live for as long as the turn does, but it streams only until the row has its
    // seconds. With secs at 4 in a running turn it reads "Thought for 4s" and is still live.
    case "reasoning":
      return (
        <ThinkingBlock
          text={row.text ?? ""}
          live={active}
          streaming={active && row.secs === undefined}
          seconds={row.secs ?? 0}
        />
      );
    case "sys":
      return (
        <div className="step-line step-note">
          <RowIcon name={row.icon} />
          <span className="step-verb">{row.verb}</span>
          {row.target && <span>{row.target}</span>}
        </div>
      );
    // Gets the verb as it stands, while edits that come through ActionRow may have theirs put in
    // the progressive form.
    case "diff":
      return <FileChange row={row} verb={row.verb} />;
    default:
      return <ActionRow row={row} repeat={repeat} />;
  }
});

function CardRow({ card, active, found }: { card: ThreadCard; active: boolean; found: boolean }) {
  switch (card.kind) {
    case "todos":
      return <TodoList card={card} />;
    case "terminal":
      return <TerminalBlock card={card} active={active} found={found} />;
    case "explore":
      return <SubAgentCard card={card} found={found} />;
    // Whatever isn't a list, a terminal or a sub-agent is drawn as a request card, so a new kind
    // of card needs a case of its own above.
    default:
      return <RequestCardView card={card} />;
  }
}

/** Other services name icons of their own. */
function RowIcon({ name }: { name: string }) {
  // Asks for an own key, so that a name like "constructor" isn't taken for an icon. This check is
  // also what makes the cast hold; an unknown name draws nothing.
  return Object.hasOwn(CODICON_PATHS, name) ? <Codicon name={name as CodiconName} size={14} /> : null;
}

/** "failed" and the like; "" for a step that did what it says. */
const trouble = ({ ok, unfinished }: ThreadRow): string =>
  ok === false ? "failed" : unfinished ? "not finished" : "";

/**
 * Without a path the target takes its place. A file counts as new only if its creation went
 * through, and the detail is passed on for failed steps alone, not for unfinished ones.
 */
function FileChange({ row, verb }: { row: ThreadRow; verb: string }) {
  return (
    <FileChangeRow
      verb={verb}
      path={row.path ?? row.target}
      add={row.add}
      del={row.del}
      isNew={row.kind === "create" && !trouble(row)}
      unified={row.unified}
      trouble={trouble(row)}
      detail={row.ok === false ? row.detail : undefined}
    />
  );
}

function ActionRow({ row, repeat }: { row: ThreadRow; repeat: number }) {
  const { kind, mcp, path, target, note, symbol, ok, detail, images } = row;
  // An undefined ok isn't trouble: only an explicit false reads "failed". When a step is both
  // failed and unfinished, "failed" wins.
  const problem = trouble(row);
  // "Created" only what is there.
  const verb = problem || (row.inflight && ok === undefined) ? progressiveVerb(row.verb) : row.verb;
  const failed = problem ? "is-failed" : "";
  // A create or edit without a path falls through to the general line below, as there is no file
  // to show.
  if (path && (kind === "create" || kind === "edit")) {
    return (
      <div className={failed}>
        <FileChange row={row} verb={verb} />
      </div>
    );
  }
  return (
    <div className={`step-line ${failed} ${row.inflight ? "is-inflight" : ""}`}>
      {mcp ? <McpLogo id={mcp} label={row.verb} size={16} /> : <RowIcon name={row.icon} />}
      <span className="step-verb">{verb}</span>
      {path && !mcp ? (
        <FileChip path={path} />
      ) : (
        target && (
          <span className="step-target" data-tip={target}>
            {target}
          </span>
        )
      )}
      {note && <span className="step-extra">{note}</span>}
      {symbol && <SymbolChip symbol={symbol} />}
      {problem && <span className="step-extra">{problem}</span>}
      {repeat > 1 && (
        <span className="step-extra" data-tip={`Ran ${repeat} times`}>
          ×{repeat}
        </span>
      )}
      {ok === false && detail && <pre className="step-detail">{detail}</pre>}
      {images && <ToolScreenshots images={images} />}
    </div>
  );
}
