import { askText } from "../../app/controls/askText.ts";

/** Null when the deal stays where it is. */
export const askWhyLost = async (): Promise<string | null> =>
  (await askText("Why was this deal lost?")) || null;
