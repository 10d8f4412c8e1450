import { useEffect } from "react";
import { useFleet } from "../agents/index.ts";
import { isBusy } from "../agents/session/record.ts";
import { confirmAction } from "../app/notices/notices.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import { startRemoteControl } from "../app/remote/remoteControl.ts";

/** Draws nothing; lets paired phones see and steer the fleet while the settings allow it. */
export function RemoteControl() {
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      startRemoteControl({
        sessions: () => fleet.current.agents,
        cancel: (id) => fleet.current.cancel(id),
        async followUp(id, text) {
          const { agents, enqueueFollowUp, followUp } = fleet.current;
          // Its queue is seen in the window, and Stop ends what it works on now.
          if (agents.some((agent) => agent.id === id && isBusy(agent))) enqueueFollowUp(id, text);
          else await followUp(id, text);
        },
        approve: ({ client_name, code }) =>
          confirmAction({
            title: "Pair a phone?",
            message: `“${client_name}” wants to see and control the agents on this computer.\n\nAllow only if your phone shows the code ${code}.`,
            confirmLabel: "Allow",
            cancelLabel: "Refuse",
          }),
      }),
    [fleet],
  );
  return null;
}
