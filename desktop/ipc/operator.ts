/** Computer use: the assistant works the user's Mac. */
import { handle, listen } from "../bridge.ts";
import type { ComputerControl } from "../operator/control.ts";
import { createMacControl } from "../operator/macControl.ts";
import { createOperator, type Operator } from "../operator/operator.ts";
import type { HostWindow, Platform } from "../platform/types.ts";

/**
 * Kept outside the registration so that stopOperator can reach it; until then it is null and
 * stopping does nothing.
 */
let operator: Operator | null = null;

/**
 * Connects the UI's channels to one operator. The control can be passed in, and is the Mac's own
 * by default; the operator and the permission handlers share it, so both speak of the same
 * machine.
 */
export function registerOperatorIpc(
  platform: Platform,
  getWindow: () => HostWindow | null,
  rendererUrl: string,
  control: ComputerControl = createMacControl(platform.screen),
): void {
  const { ipc } = platform;
  const created = createOperator({ platform, getWindow, rendererUrl, control });
  operator = created;

  handle(ipc, "operator:permissions", () => control.permissions());
  handle(ipc, "operator:request", async (_event, kind) => {
    // Any kind other than "accessibility" counts as a request for the screen. The permissions are
    // read again afterwards, so the UI gets the state after the request.
    await control.requestPermission(kind === "accessibility" ? "accessibility" : "screen");
    return control.permissions();
  });
  handle(ipc, "operator:start", (event, options) => created.start(event.page, options));
  handle(ipc, "operator:state", () => created.getState());
  listen(ipc, "operator:decide", (_event, choice) => created.decide(choice));
  listen(ipc, "operator:close-hud", () => created.closeHud());
}

/** Ends the run under way, if there is one. */
export function stopOperator(): void {
  operator?.stop();
}
