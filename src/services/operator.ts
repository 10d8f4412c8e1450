/** The assistant at work on this computer: its run belongs to the shell, and every window can follow it. */
import type { OperatorPermissions, OperatorState } from "../lib/bridgeTypes.ts";
import { messageOf } from "../lib/messageOf.ts";
import { controlPlaneToken } from "./account.ts";
import type { ModelRequest } from "./controlPlane/chat.ts";
import { controlPlaneBase } from "./controlPlane/client.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { getSelectedModelId, modelRequestParams, modelSupportsVision } from "./models/index.ts";
import type { OperatorSettings } from "./operatorSettings.ts";

/**
 * Looked up anew at each call. Without a shell it is undefined, so the optional calls below do
 * nothing and the permission reads answer null.
 */
const operator = () => getDesktopBridge()?.operator;
export const hasOperator = (): boolean => operator() !== undefined;

/** Null outside the application. */
export const readOperatorPermissions = async (): Promise<OperatorPermissions | null> =>
  (await operator()?.permissions()) ?? null;
export const requestOperatorPermission = async (
  kind: "screen" | "accessibility",
): Promise<OperatorPermissions | null> => (await operator()?.request(kind)) ?? null;

/** The model that the user has chosen, unless it can't see the screen. */
function operatorModel(): ModelRequest {
  // A model without vision is replaced for the run only; the user's selection stays as it is.
  const id = getSelectedModelId();
  return modelSupportsVision(id) ? modelRequestParams(id) : { model_class: "ostrel-varo-1.0" };
}

/**
 * Rejects before anything is sent when there is no shell or no token. The shell is checked first,
 * so someone signed out in a browser is told about the app, not about signing in.
 */
export async function startOperatorTask(task: string, settings: OperatorSettings): Promise<OperatorState> {
  const bridge = operator();
  if (!bridge) throw new Error("Computer use works in the Tarnwick desktop app.");
  const token = controlPlaneToken();
  if (!token) throw new Error("Sign in first.");
  const { autonomy, blockedApps, maxSteps } = settings;
  // The spread copies the readonly list, so the request doesn't share an array with the settings.
  const how = { autonomy, blockedApps: [...blockedApps], maxSteps };
  try {
    // The await has to stay: without it a rejected start would pass by the catch below.
    return await bridge.start({
      task,
      token,
      base: controlPlaneBase(),
      model: { ...operatorModel() },
      ...how,
    });
  } catch (error) {
    // Callers get an Error whose message comes from messageOf, and the first error stays reachable
    // as its cause.
    throw new Error(messageOf(error), { cause: error });
  }
}

/** Tells the present state as soon as it is known, then every change. */
export function subscribeOperatorState(listener: (state: OperatorState) => void): () => void {
  const bridge = operator();
  if (!bridge) return () => {};
  // Listening starts before the present state is asked for, so no change falls in between. Once a
  // change has arrived, the answer to that question may be older than it and is dropped.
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

/**
 * A run that waits for the user's decision counts as active too.
 */
export const isOperatorActive = ({ status }: OperatorState): boolean =>
  status === "running" || status === "waiting";

export function operatorStatusText({ status, current, step }: OperatorState): string {
  switch (status) {
    case "running":
      // The current action's text goes first. Without one, step 3 reads "Looking at the screen
      // (step 3)…".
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
    // A status that isn't listed here shows as empty text.
    default:
      return "";
  }
}
