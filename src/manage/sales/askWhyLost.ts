import { askText } from "../../app/controls/askText.ts";

/** Without a reason the deal stays where it is. Answers the reason. */
export const askWhyLost = (id: string, send: (reason: string) => Promise<unknown>): Promise<string | null> =>
  askText("Why was this deal lost?", "", {
    of: `reason for losing ${id}`,
    send: async (reason) => reason && (await send(reason)),
  });
