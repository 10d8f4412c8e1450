/*
 * Carries out one chosen action by translating it into a call on the computer control, or on
 * openUrl for web addresses. Places are converted from screenshot pixels to screen points on the
 * way. Each call is awaited before the answer is given, so a failure rejects instead of reporting
 * the action as done.
 */
import type { ComputerControl } from "./control.ts";
import { type OperatorAction, type Point, parseKeys } from "./operatorCore.ts";

/** Performs an action that was chosen on a screenshot of this scale; answers what was done, in one word. */
export async function act(
  action: OperatorAction,
  scale: number,
  control: ComputerControl,
  openUrl: (url: string) => Promise<void>,
): Promise<string> {
  // With a scale of 1.5, the pixel (101, 40) becomes the point (152, 60), as 151.5 is rounded up.
  const onScreen = ({ x, y }: Point): Point => ({ x: Math.round(x * scale), y: Math.round(y * scale) });
  switch (action.type) {
    case "click":
    case "double_click":
    case "right_click":
      await control.input({
        kind: "click",
        ...onScreen(action),
        button: action.type === "right_click" ? "right" : "left",
        clicks: action.type === "double_click" ? 2 : 1,
      });
      return "clicked";
    case "scroll":
      await control.input({ kind: "scroll", ...onScreen(action), dy: action.dy });
      return "scrolled";
    case "type":
      await control.input({ kind: "paste", text: action.text });
      return "typed";
    case "key": {
      const chord = parseKeys(action.keys);
      // Checked before any input, so an unknown key presses nothing.
      if (!chord) throw new Error(`There's no key ${action.keys}.`);
      await control.input({ kind: "key", ...chord });
      return "pressed";
    }
    case "open_app":
      await control.openApp(action.name);
      return "opened";
    case "open_url":
      await openUrl(action.url);
      return "opened";
    case "wait":
      await control.pause(action.seconds * 1000);
      return "waited";
    // The caller has to deal with actions that end a run before it gets here.
    default:
      throw new Error(`"${action.type}" ends the run and can't be performed.`);
  }
}
