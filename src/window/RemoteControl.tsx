import { useEffect } from "react";
import { useFleet } from "../agents/index.ts";
import { confirmAction } from "../app/notices/notices.ts";
import { startRemoteControl } from "../app/phone/remoteControl.ts";
import { useLatest } from "../app/popup/dismiss.ts";

/** Draws nothing; lets paired phones see and steer the fleet while the settings allow it. */
export function RemoteControl() {
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      startRemoteControl({
        sessions: () => fleet.current.agents,
        cancel: (id) => fleet.current.cancel(id),
        followUp: (id, text) => fleet.current.followUpWhenFree(id, text),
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
