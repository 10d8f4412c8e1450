import { useMemo } from "react";
import { agreeTo } from "../../agents/agreedContent.ts";
import { checkMessage } from "../../agents/hooks/checkPrompt.ts";
import type { AgentSession } from "../../agents/types.ts";
import { isFocusLost } from "../../app/lostFocus.ts";
import { showToast } from "../../app/notices/notices.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { rulesForCommand } from "../../lib/commandRules.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { resolveCard } from "../../services/orchestrator/index.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import type { ThreadActions } from "../state/threadActions.ts";
import type { AgentThreadProps } from "../state/types.ts";
import { focusThread } from "./focusThread.ts";

/** The service writes the command into the project's file, where others' rules may stand as well. */
function noteAllowed({ events, workspaceRoot }: AgentSession, cardId: string): void {
  const request = events.find((event) => event.type === "confirm_request" && event.id === cardId);
  if (request?.type === "confirm_request" && request.command)
    agreeTo("rule", workspaceRoot || getWorkspaceRoot(), rulesForCommand(request.command));
}

export function useRowActions(props: AgentThreadProps): ThreadActions {
  const { onOpenFile, onFollowUpWhenFree, onAnswerQuestion } = props;
  const { id, sessionId } = props.agent;
  const latest = useLatest(props.agent);
  return useMemo(() => {
    const check = (text: string) => checkMessage(text, latest.current);
    return {
      openFile: (path) => onOpenFile?.(path),
      check,
      ...(onFollowUpWhenFree && {
        async sendFeedback(path: string, text: string) {
          await check(text);
          await onFollowUpWhenFree(`Regarding \`${path}\`: ${text}`);
        },
      }),
      async resolveCard(cardId, decision) {
        if (decision.kind === "question") {
          onAnswerQuestion?.(cardId, decision.answers);
          return true;
        }
        if (!sessionId) return false;
        if (decision.kind === "confirm" && decision.choice === "always") noteAllowed(latest.current, cardId);
        const isOnCard = () => document.activeElement?.closest(".request-card") != null;
        const wasOnCard = isOnCard();
        return resolveCard(sessionId, cardId, decision).then(
          () => {
            // The buttons go, and the focus would be nowhere; unless the user has moved on meanwhile.
            if (wasOnCard && (isOnCard() || isFocusLost())) focusThread(id);
            return true;
          },
          (error: unknown) => {
            showToast({ kind: "error", text: `Your answer didn't reach the agent: ${messageOf(error)}` });
            return false;
          },
        );
      },
    };
  }, [onOpenFile, onFollowUpWhenFree, onAnswerQuestion, id, sessionId, latest]);
}
