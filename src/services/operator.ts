/** The assistant at work on this computer: its run belongs to the shell, and every window can follow it. */
import type { OperatorState } from "../lib/bridgeTypes.ts";
import { getDesktopBridge } from "./desktopBridge.ts";

const operator = () => getDesktopBridge()?.operator;

/** Tells the present state as soon as it is known, then every change. */
export function subscribeOperatorState(listener: (state: OperatorState) => void): () => void {
  const bridge = operator();
  if (!bridge) return () => {};
  let hasChanged = false;
  const stop = bridge.onState((state) => {
    hasChanged = true;
    listener(state);
  });
  bridge.state().then(
    (state) => !hasChanged && listener(state),
    (error: unknown) => console.warn("The assistant's state could not be read:", error),
  );
  return stop;
}

export const operatorDecide = (choice: "approve" | "skip" | "stop"): void => operator()?.decide(choice);

/** Does nothing while a run is active. */
export const closeOperatorHud = (): void => operator()?.closeHud();

export const isOperatorActive = ({ status }: OperatorState): boolean =>
  status === "running" || status === "waiting";

export function operatorStatusText({ status, current, step }: OperatorState): string {
  switch (status) {
    case "running":
      return current?.text ?? `Looking at the screen (step ${step})…`;
    case "waiting":
      return "Waiting for you";
    case "done":
      return "Done";
    case "needs_you":
      return "VARO needs you";
    case "stopped":
      return "Stopped";
    case "failed":
      return "Something went wrong";
    default:
      return "";
  }
}
