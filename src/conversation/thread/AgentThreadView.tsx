/*
 * Turns a session into the whole thread: header, stream of turns, results, composer, queue and
 * footer. Each new session object is read into a model, and nearly everything drawn comes from
 * that model or from the session itself. The memoized parts get steadied props and settled
 * sessions instead of the raw ones, which is what lets them sit still while an answer streams in.
 * Wishes of the user leave through the callbacks in the props, with sending wrapped so that the
 * stream first jumps to its end.
 */
import { memo, useMemo, useRef, useState } from "react";
import { hasLastingFailure } from "../../agents/session/record.ts";
import { Spoken } from "../../app/controls/Spoken.tsx";
import { useLow } from "../../app/useMatch.ts";
import { ChangedFilesCard } from "../changes/ChangedFilesCard.tsx";
import { CloudSessionChanges } from "../cloudRun/CloudSessionChanges.tsx";
import { FollowUpComposer } from "../composer/FollowUpComposer.tsx";
import { contextUsageOf } from "../footer/contextUsage.ts";
import { RunFooter } from "../footer/RunFooter.tsx";
import { ThreadHeader } from "../header/ThreadHeader.tsx";
import { QueuedFollowUps } from "../queue/QueuedFollowUps.tsx";
import { KeptStateScope } from "../state/keptState.tsx";
import { ThreadActionsContext } from "../state/threadActions.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { TodoDock } from "../steps/TodoDock.tsx";
import { spokenState } from "./spokenState.ts";
import { ThreadStream } from "./ThreadStream.tsx";
import { createThreadModel } from "./threadModel.ts";
import { useAllowKey } from "./useAllowKey.ts";
import { useOpenedBrowser } from "./useOpenedBrowser.ts";
import { useRowActions } from "./useRowActions.ts";
import { useSettledSession, useSteadyProps } from "./useSteadyProps.ts";
import { useTypedAnswer } from "./useTypedAnswer.ts";
import "./agentThread.css";

// Around the words of a running agent nothing else is drawn again, so that typing stays smooth.
const Header = memo(ThreadHeader);
const Todos = memo(TodoDock);
const ChangedFiles = memo(ChangedFilesCard);
/**
 * Memo helps only while each prop keeps its identity, so a function or object made inline for one
 * of these four would undo it.
 */
const Composer = memo(FollowUpComposer);

/**
 * One shared function, so that the composer doesn't get a new prop at each render when there is no
 * way to steer.
 */
const nothing = () => undefined;

/** One agent's session as a conversation. Changes nothing by itself: every wish goes to the callbacks. */
export function AgentThreadView(given: AgentThreadProps) {
  // Given to the stream below. It is null until a function has been put in, hence the optional
  // call when something is sent.
  const showEnd = useRef<(() => void) | null>(null);
  // Whoever sends something wants to see what comes of it, wherever they were reading.
  const thenShow = (send: AgentThreadProps["onFollowUp"]): typeof send =>
    send &&
    ((...message) => {
      // A message may take its time, and the user be elsewhere by then.
      showEnd.current?.();
      // What the callback returns goes back to the caller, so the wrapper can stand wherever the
      // plain callback did.
      return send(...message);
    });
  // The wrappers are new functions at each render, so they have to go through here before they
  // reach the memoized parts. A missing onFollowUp stays undefined through the wrapping, and the
  // composer is then not drawn at all. Without a callback of its own, sending when free does the
  // same as sending now.
  const props = useSteadyProps<AgentThreadProps>({
    ...given,
    onFollowUp: thenShow(given.onFollowUp),
    onFollowUpWhenFree: thenShow(given.onFollowUpWhenFree ?? given.onFollowUp),
  });
  const { session, cloud } = props;
  // For the parts that needn't know of each new word: the header and the composer. Whether the
  // agent runs is passed to them separately, from the live model.
  const settled = useSettledSession(session);
  // Passed as an initializer, so React calls it once and keeps the reader it returns for the life
  // of this view. Each view thus reads with its own reader, and none is made anew per render.
  const [readModel] = useState(createThreadModel);
  // Read again only when the session is another object. A session changed in place would leave the
  // old model on screen.
  const model = useMemo(() => readModel(session), [readModel, session]);
  // Undoing and committing need the events behind the files that are shown.
  const shownChanges = useMemo(
    () => [model.changedFiles, model.unclear],
    [model.changedFiles, model.unclear],
  );
  // A second settled session, tied also to the changed files. The card gets this one, as the plain
  // settled session isn't tied to the files it lists.
  const withChanges = useSettledSession(session, shownChanges);
  const usage = useMemo(() => contextUsageOf(session), [session]);
  const actions = useRowActions(props);
  // Both this and the typed answer feed the composer, so a pending request or question can be
  // dealt with from there as well as from its card.
  const allow = useAllowKey(model.request, actions);
  const answer = useTypedAnswer(model.question, actions);
  useOpenedBrowser(session.id, model.openBrowserUrl, props.onOpenBrowser);
  // On a low window the results move out of the foot and into the end of the stream, where they
  // scroll away with the rest. The same element is used in one place or the other, not in both.
  const isLow = useLow();
  // Tasks come first, then the changes. A cloud run shows its own changes in place of the local
  // card. The local card also appears with no files listed when the model says that changes are
  // unclear.
  const results = (
    <>
      {model.todos && model.todos.total > 0 && <Todos card={model.todos} />}
      {cloud && <CloudSessionChanges sessionId={cloud.sessionId} live={cloud.live} />}
      {/* What a cloud run has changed doesn't lie in a folder here. */}
      {!cloud && (model.changedFiles.length > 0 || model.unclear) && (
        <ChangedFiles
          files={model.changedFiles}
          unclear={model.unclear}
          root={session.worktree || session.workspaceRoot || ""}
          session={withChanges}
          onOpenFile={props.onOpenFile}
          onOpenChanges={props.onOpenChanges}
          onSetReviewed={props.onSetReviewed}
          onSetReverted={props.onSetReverted}
          onFindIssues={props.onFindIssues}
          onKeepCompared={props.onKeepCompared}
        />
      )}
    </>
  );
  // The session's id names the scope, so that what is kept for one conversation, such as a cleared
  // task dock, isn't mixed up with another's.
  return (
    <KeptStateScope name={session.id}>
      <ThreadActionsContext value={actions}>
        <section
          className="thread"
          data-session={session.id}
          aria-label={session.name || session.title || "Agent"}
        >
          <Header {...props} session={settled} running={model.running} />
          <ThreadStream {...props} model={model} showEnd={showEnd} tail={isLow && results} />
          <div className="thread-foot">
            {!isLow && results}
            {props.onFollowUp && (
              <Composer
                session={settled}
                running={model.running}
                onStop={props.onCancel}
                onSend={props.onFollowUp}
                onAllow={allow}
                onAnswer={answer}
                onQueue={props.onQueue}
                onSteerQueued={props.onSteerQueued ?? nothing}
                onSideChat={props.onSideChat}
                onInCloud={props.onInCloud}
                onFork={props.onFork}
                onCompact={props.onCompact}
                onConfigure={props.onConfigure}
                onOpenMarketplace={props.onOpenMarketplace}
              />
            )}
            {session.queued && session.queued.length > 0 && (
              <QueuedFollowUps
                items={session.queued}
                isHeld={hasLastingFailure(session)}
                onReorder={props.onReorderQueued}
                onRemove={props.onRemoveQueued}
                onSendNow={model.running ? props.onSteerQueued : undefined}
                onMultitask={props.onMultitaskQueued}
              />
            )}
            <RunFooter
              usage={usage}
              folder={session.worktree || session.workspaceRoot}
              cloud={cloud}
              onHandoff={props.onHandoff}
              onCompact={props.onCompact}
              onOpenTerminal={props.onOpenTerminal}
              onDebugContext={props.onSideChat}
            >
              {props.footerTools}
            </RunFooter>
          </div>
          <Spoken text={spokenState(session, model)} />
        </section>
      </ThreadActionsContext>
    </KeptStateScope>
  );
}
