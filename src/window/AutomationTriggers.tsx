import { useEffect } from "react";
import { useFleet } from "../agents/index.ts";
import { useLatest } from "../app/popup/dismiss.ts";

/** Draws nothing; starts the user's automations when they are due. */
export function AutomationTriggers() {
  const fleet = useLatest(useFleet());
  useEffect(() => {
    let stops: (() => void)[] | null = [];
    void import("../cloud/automations/local/triggers.ts").then(({ followSaves, followSchedules }) => {
      if (stops) stops = [followSaves(() => fleet.current), followSchedules(() => fleet.current)];
    });
    return () => {
      for (const stop of stops ?? []) stop();
      stops = null;
    };
  }, [fleet]);
  return null;
}
