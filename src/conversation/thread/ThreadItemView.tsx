/*
 * Draws one item of the thread according to its kind, from the prompt through single rows and
 * groups of steps to the answer or the failure. An item points to its turn, and most kinds read
 * their content from that turn's digest, while the context tells whether the turn is the newest.
 * Items and rows carry find ids in the page, which are the same ids that a search result is
 * compared with. Single and grouped rows go through one wrapper, so that both keep their state
 * under the same name.
 */
import { memo } from "react";
import { CONNECTION_LOST } from "../../agents/fleet/runs.ts";
import type { AgentSession } from "../../agents/types.ts";
import { Button } from "../../app/controls/Button.tsx";
import { LinkedText } from "../../app/controls/LinkedText.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { leaveFocus } from "../../app/lostFocus.ts";
import { MarkdownView } from "../answer/AnswerMarkdown.tsx";
import { ResponseFooter } from "../footer/ResponseFooter.tsx";
import type { ThreadRow } from "../rows/types.ts";
import { KeptStateScope } from "../state/keptState.tsx";
import { findIdForRow, type ThreadItem } from "../state/threadItems.ts";
import { StepGroup } from "../steps/StepGroup.tsx";
import { ThreadRowView } from "../steps/ThreadRowView.tsx";
import { PromptCard } from "./PromptCard.tsx";
import type { ThreadTurn } from "./threadModel.ts";

/** What only the thread knows of its turns. */
export interface TurnContext {
  /** Of the newest turn's answer. */
  usage: AgentSession["usage"];
  /**
   * Decides on whether a failure gives advice and "Try again", and whether an answer shows usage
   * and model.
   */
  isNewest: boolean;
  onRetry?: ((turn: ThreadTurn) => void) | undefined;
  /**
   * Gets the turn's index, from 0, and its event count.
   */
  onRestore?: ((turn: number, eventCount: number) => void) | undefined;
  onForkAt?: ((turn: number, eventCount: number) => void) | undefined;
}

interface Props extends TurnContext {
  item: ThreadItem;
  /** Opened by a search. */
  forceOpen: boolean;
  /** Find id of the row in which the search has found something. */
  foundRow?: string | undefined;
}

/**
 * Replaces the usual failure text when the newest turn broke off at an open question.
 */
const LOST_QUESTION = `${CONNECTION_LOST} while it was waiting on you. Answer the question above to continue — your answer is still delivered.`;

/**
 * Matches one closing sentence of advice with the space before it: "Timed out. Send a follow-up to
 * continue." becomes "Timed out." A sentence with a full stop inside it, or with text after it,
 * isn't matched.
 */
const ADVICE = / Send (?:a follow-up|a message|it again)[^.]*\.$/;

/** What the agent said when it failed. Advice on how to go on is for the newest turn only. */
function failureText({ digest }: ThreadTurn, isNewest: boolean): string {
  const text = digest?.failed ?? "";
  if (!isNewest) return text.replace(ADVICE, "");
  // Only a pending question is treated this way; any other pending card leaves the failure's own
  // words.
  return digest?.pendingCard?.kind === "question" ? LOST_QUESTION : text;
}

/**
 * The context arrives as separate props, and the rest object is built inside. Memo can thus
 * compare its fields one by one, and a new context object with the same values draws nothing
 * again.
 */
export const ThreadItemView = memo(({ item, forceOpen, foundRow, ...context }: Props) => {
  const { turn, turnIndex, key } = item;
  switch (item.kind) {
    case "prompt": {
      const { onRestore, onForkAt } = context;
      // The first turn has nothing before it to go back to or to fork from, so it gets neither
      // button.
      const isFollowUp = turnIndex > 0;
      return (
        <div data-tw-find={key}>
          <PromptCard
            text={turn.prompt}
            images={turn.images}
            hasLostImages={turn.hasLostImages}
            start={turn.timing.start}
            ms={turn.timing.ms}
            onRestore={isFollowUp && onRestore ? () => onRestore(turnIndex, turn.eventCount) : undefined}
            onFork={isFollowUp && onForkAt ? () => onForkAt(turnIndex, turn.eventCount) : undefined}
          />
        </div>
      );
    }
    case "note":
      return <p className="thread-note">{item.text}</p>;
    case "row":
      // The spread hands over the row with its active, superseded and repeat values, which the
      // item carries itself.
      return <FoundRow name={key} found={foundRow === key} {...item} />;
    // Rows here are drawn as neither active nor superseded, so a thought in a group never streams.
    // An entry holds only the row's index in the digest and its repeat count, and the find id is
    // built from the turn and that index.
    case "group": {
      const rows = turn.digest?.rows ?? [];
      return (
        <StepGroup
          name={key}
          rows={rows}
          entries={item.entries}
          forceOpen={forceOpen}
          drawRow={({ index, repeat }) => (
            <FoundRow
              key={index}
              name={findIdForRow(turnIndex, index)}
              found={foundRow === findIdForRow(turnIndex, index)}
              row={rows[index] as ThreadRow}
              active={false}
              superseded={false}
              repeat={repeat}
            />
          )}
        />
      );
    }
    case "ready":
      return (
        <p className="thread-note">
          Ready at <code className="ap-inline-code">{turn.digest?.readyPath}</code>
        </p>
      );
    case "answer": {
      // While the turn is live the text may still grow, so it is drawn as streaming and the footer
      // with its actions waits until the turn has ended.
      const text = turn.digest?.final ?? "";
      const { isNewest, usage, onRetry } = context;
      return (
        <>
          <div data-tw-find={key}>
            <MarkdownView text={text} streaming={turn.live} />
          </div>
          {!turn.live && (
            <ResponseFooter
              text={text}
              tokens={isNewest ? usage?.total : undefined}
              servedBy={isNewest ? usage?.model : undefined}
              onRetry={onRetry && (() => onRetry(turn))}
            />
          )}
        </>
      );
    }
    case "failure": {
      const { isNewest, onRetry } = context;
      // With an open question the way on is to answer it, so "Try again" isn't offered.
      const isAsked = isNewest && turn.digest?.pendingCard?.kind === "question";
      return (
        <div className="thread-failure" role="alert">
          <Icon name="x" size={15} />
          <p>
            <LinkedText text={failureText(turn, isNewest)} />
          </p>
          {isNewest && !turn.live && !isAsked && onRetry && (
            <Button onPointerDown={leaveFocus} onClick={() => onRetry(turn)}>
              Try again
            </Button>
          )}
        </div>
      );
    }
  }
});

interface FoundRowProps {
  /**
   * Serves both as the find id in the page and as the name under which the row's state is kept, so
   * it has to be the same in a group as outside.
   */
  name: string;
  /** Holds what is searched for. */
  found: boolean;
  row: ThreadRow;
  active: boolean;
  superseded: boolean;
  repeat: number;
}

/** The same place for a row whether it stands alone or in a group: what is open in it stays open. */
function FoundRow({ name, found, row, active, superseded, repeat }: FoundRowProps) {
  return (
    <div data-tw-find={name}>
      <KeptStateScope name={name}>
        <ThreadRowView row={row} found={found} active={active} superseded={superseded} repeat={repeat} />
      </KeptStateScope>
    </div>
  );
}
