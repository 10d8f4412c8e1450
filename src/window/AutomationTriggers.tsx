/*
 * Loads the local automation triggers on demand while mounted. They get the fleet through a
 * getter, so each call sees the current one, and unmounting stops both the save and the schedule
 * trigger.
 */
import { useEffect } from "react";
import { useFleet } from "../agents/index.ts";
import { useLatest } from "../app/popup/dismiss.ts";
import { followLater } from "./followLater.ts";

/** Draws nothing; starts the user's automations when they are due. */
export function AutomationTriggers() {
  const fleet = useLatest(useFleet());
  useEffect(
    () =>
      followLater(async () => {
        const { followSaves, followSchedules } = await import("../cloud/automations/local/triggers.ts");
        return () => {
          const stops = [followSaves(() => fleet.current), followSchedules(() => fleet.current)];
          return () => {
            for (const stop of stops) stop();
          };
        };
      }),
    [fleet],
  );
  return null;
}
