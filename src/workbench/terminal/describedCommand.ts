import { isMac } from "../../lib/keyNames.ts";
import { chatOnce } from "../../services/controlPlane/index.ts";

/** Models like to put commands into a code block. */
export const commandInReply = (reply: string): string =>
  reply
    .trim()
    .replace(/^```\w*\n?/, "")
    .replace(/```$/, "")
    .trim()
    .split("\n", 1)[0]
    ?.trim() ?? "";

/** A shell command for what the user has described; "" when the model has none. */
export async function describedCommand(description: string): Promise<string> {
  const shell = isMac() ? "macOS/zsh" : "Linux/bash";
  const reply = await chatOnce([
    {
      role: "system",
      content: `You convert a request into ONE shell command for ${shell}. Output only the command — no prose, no markdown, no backticks.`,
    },
    { role: "user", content: description },
  ]);
  return commandInReply(reply);
}
