import { askText } from "../../app/controls/askText.ts";

const QUESTION = "Why was this deal lost?";

/** Null when the deal stays where it is. */
export const askWhyLost = async (): Promise<string | null> => (await askText(QUESTION)) || null;

/** The same for who has nothing to ask before it is sent: the reason stays until it has arrived. */
export const sendWhyLost = (id: string, send: (reason: string) => Promise<unknown>): Promise<unknown> =>
  askText(QUESTION, "", {
    of: `reason for losing ${id}`,
    send: async (reason) => reason && (await send(reason)),
  });
