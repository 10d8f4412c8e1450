/** Commands made of the prompts that the user's MCP servers offer. */
import { messageOf } from "../../lib/messageOf.ts";
import type { McpPromptInfo } from "../../lib/orchestratorApi.ts";
import { slug } from "../../lib/slug.ts";
import { fetchMcpServers, getMcpPrompt } from "../../services/mcp/index.ts";
import { isBuiltInCommandName, mcpPromptCommands } from "./registry.ts";
import { typedWords } from "./typedWords.ts";
import { notice, type SlashCommand } from "./types.ts";

export const commandSlug = (text: string): string => slug(text, "command");
/**
 * Each part is slugged by itself and then joined: "My Server!" and "Review PR" give
 * "my-server-review-pr".
 */
export const mcpPromptCommandName = (server: string, prompt: string): string =>
  `${commandSlug(server)}-${commandSlug(prompt)}`;

type PromptArguments = NonNullable<McpPromptInfo["arguments"]>;

/**
 * Words are matched to the declared arguments by position, and the last one takes the rest: for a
 * and b, "x y z" gives a "x" and b "y z". Arguments without a word are left out rather than sent
 * empty.
 */
export const parsePromptArguments = (declared: PromptArguments, args: string): Record<string, string> =>
  Object.fromEntries(
    typedWords(args, declared.length).map((word, index) => [declared[index]?.name ?? "", word]),
  );

function promptCommand(server: string, prompt: McpPromptInfo, root?: string): SlashCommand {
  const name = mcpPromptCommandName(server, prompt.name);
  const declared = prompt.arguments ?? [];
  return {
    name,
    group: "Utility",
    summary: prompt.description || prompt.title || `Prompt from ${server}.`,
    argHint: declared.map((arg) => (arg.required ? `<${arg.name}>` : `[${arg.name}]`)).join(" "),
    async run({ args }) {
      try {
        // The server is asked by its own names; the slugged name serves only for typing and
        // messages.
        const { text } = await getMcpPrompt(server, prompt.name, parsePromptArguments(declared, args), root);
        return { kind: "compose", text };
      } catch (error) {
        // Caught here so that the user reads which server failed, where `dispatchSlashCommand`
        // would pass the error on to its caller.
        const reason = messageOf(error);
        return notice(`${server} could not render /${name}: ${reason}`);
      }
    },
  };
}

/** Replaces the commands by what the servers offer now; keeps them when the local service doesn't answer. */
export async function loadMcpPromptCommands(root?: string): Promise<void> {
  // Null stands for a failed fetch and is not the same as an empty list, which does clear the
  // commands.
  const servers = await fetchMcpServers(root).catch(() => null);
  if (!servers) return;
  // There is no await from here on, so no lookup can meet a half-filled map.
  mcpPromptCommands.clear();
  for (const { name: server, prompts } of servers) {
    for (const prompt of prompts ?? []) {
      const command = promptCommand(server, prompt, root);
      // Built-in names and aliases win. Of two prompts with the same slugged name, the later one
      // stays.
      if (!isBuiltInCommandName(command.name)) mcpPromptCommands.set(command.name, command);
    }
  }
}
