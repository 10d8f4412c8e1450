/*
 * Builds the memoised actions that the cards of a thread call, passing each on to a callback from
 * the props or to the orchestrator. The set is rebuilt only when a callback or one of the two ids
 * changes; the rest of the session is read through a ref at the time of the call.
 */
import { useMemo } from "react";
import { checkMessage } from "../../agents/hooks/checkPrompt.ts";
import { isFocusLost } from "../../app/lostFocus.ts";
import { showToast } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { resolveCard } from "../../services/orchestrator/index.ts";
import type { ThreadActions } from "../state/threadActions.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { focusThread } from "./focusThread.ts";

export function useRowActions(props: AgentThreadProps): ThreadActions {
  const { onOpenFile, onFollowUpWhenFree, onAnswerQuestion } = props;
  const { id, sessionId } = props.session;
  const latest = useLatest(props.session);
  return useMemo(() => {
    const check = (text: string) => checkMessage(text, latest.current);
    return {
      openFile: (path) => onOpenFile?.(path),
      check,
      ...(onFollowUpWhenFree && {
        // Present only when follow-ups can be taken. A check that rejects ends the call before
        // anything is passed on.
        async sendFeedback(path: string, text: string) {
          await check(text);
          await onFollowUpWhenFree(`Regarding \`${path}\`: ${text}`);
        },
      }),
      async resolveCard(cardId, decision) {
        // An answer to a question goes through the props, so it needs no session id, unlike the
        // decisions below.
        if (decision.kind === "question") {
          onAnswerQuestion?.(cardId, decision.answers);
          return true;
        }
        if (!sessionId) return false;
        const isOnCard = () => document.activeElement?.closest(".request-card") != null;
        // Noted before the request, as the card may be gone once it settles.
        const wasOnCard = isOnCard();
        return resolveCard(sessionId, cardId, decision).then(
          () => {
            // The buttons go, and the focus would be nowhere; unless the user has moved on meanwhile.
            if (wasOnCard && (isOnCard() || isFocusLost())) focusThread(id);
            return true;
          },
          (error: unknown) => {
            // The failure ends here as false, so callers may drop the promise.
            showToast({ kind: "error", text: `Your answer didn't reach the agent: ${messageOf(error)}` });
            return false;
          },
        );
      },
    };
  }, [onOpenFile, onFollowUpWhenFree, onAnswerQuestion, id, sessionId, latest]);
}
