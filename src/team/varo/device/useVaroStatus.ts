/*
 * Fetches the workspace's VARO status and decides from it, together with the device setting,
 * whether a question is answered on this computer.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { useStored } from "../../../app/useStored.ts";
import type { VaroStatus } from "../../../lib/varo/records.ts";
import { loadDeviceModelSettings, onDeviceModelSettingsChange } from "../../../services/localModels/index.ts";
import { getVaroStatus } from "../client.ts";

/** What the workspace wants, and where the next question is answered. */
export function useVaroStatus() {
  const [status, setStatus] = useState<VaroStatus>({});
  const settings = useStored(onDeviceModelSettingsChange, loadDeviceModelSettings);
  // The newest request, shared so that a question can wait for one already running.
  const latest = useRef<Promise<VaroStatus> | null>(null);

  const refresh = useCallback(() => {
    const call = getVaroStatus();
    latest.current = call;
    call.then(
      (answer) => latest.current === call && setStatus(answer),
      () => {
        // Forgetting a failed call makes the next question ask again.
        if (latest.current === call) latest.current = null;
      },
    );
    return call;
  }, []);
  useEffect(() => {
    // The caller's promise still rejects after refresh has handled its own copy, so it needs this
    // catch.
    refresh().catch(() => {});
  }, [refresh]);

  /** Until the workspace has said that questions may leave this computer, none does. */
  const answersHere = async (): Promise<boolean> => {
    const isOn = loadDeviceModelSettings().enabled;
    try {
      const { device } = await (latest.current ?? refresh());
      // "required" wins over a switched-off setting, and "off" over a switched-on one; otherwise
      // the user's setting decides.
      return device === "required" || (device !== "off" && isOn);
    } catch (error) {
      // With the status unknown, only a user who chose the local model gets an answer; for others
      // the error goes on to the caller.
      if (isOn) return true;
      throw error;
    }
  };
  return { status, settings, refresh, answersHere };
}
