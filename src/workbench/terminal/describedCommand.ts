import { isMac } from "../../lib/keyNames.ts";
import { commandInText } from "../../lib/modelText.ts";
import { chatOnce } from "../../services/controlPlane/index.ts";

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
  return commandInText(reply);
}
