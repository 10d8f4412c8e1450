/** Commands of the user's own: Markdown files whose text is the template of a prompt. */

import { parseFrontMatter } from "../../lib/frontMatter.ts";
import { baseName } from "../../lib/paths.ts";
import { rememberFor } from "../../lib/recentAnswers.ts";
import {
  type ConfigFile,
  type ConfigSource,
  readProjectFolder,
  readUserFolder,
} from "../../services/configFiles.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { isOwn } from "../rules/files.ts";
import { parseCommandText } from "./commandText.ts";
import { typedWords } from "./typedWords.ts";

export interface CustomCommand {
  name: string;
  description?: string;
  /** The template. */
  body: string;
  source: ConfigSource;
  /** The file of a project's command. */
  path?: string;
}

/** Of both the home folder and the project. */
const COMMAND_FOLDERS = [".tarnwick/commands", ".cursor/commands"];

export function parseCommandFile(text: string): Pick<CustomCommand, "description" | "body"> {
  const { data, body } = parseFrontMatter(text);
  return { description: data.description || undefined, body: body.trim() };
}

const toCommand = ({ source, path, text }: ConfigFile): CustomCommand => ({
  name: baseName(path).replace(/\.md$/, ""),
  ...parseCommandFile(text),
  source,
  ...(source === "project" && { path }),
});

async function loadCommands(root: string): Promise<CustomCommand[]> {
  const names = /\.md$/;
  const files = await Promise.all([
    ...COMMAND_FOLDERS.map((folder) => readUserFolder(folder, names)),
    ...(root ? COMMAND_FOLDERS.map((folder) => readProjectFolder(folder, names, root)) : []),
  ]);
  // A later file takes the place of an earlier one of its name: the project's that of the user's.
  const commands = files.flat().filter(isOwn).map(toCommand);
  const byName = new Map(commands.map((command) => [command.name, command]));
  return [...byName.values()].sort((a, b) => a.name.localeCompare(b.name));
}

const recent = rememberFor(3000, loadCommands);

export const listCustomCommands = (root = getWorkspaceRoot()): Promise<CustomCommand[]> => recent.get(root);

const PLACEHOLDER = /\$\{ARGUMENTS\}|\$ARGUMENTS|\$1\b/g;

const NUMBERED = /\$([1-9])\b/g;

/** Puts the user's words where the template wants them, else behind it. */
export function fillCommandTemplate({ body }: Pick<CustomCommand, "body">, args: string): string {
  const words = args.trim();
  const places = [...body.matchAll(NUMBERED)].map(([, place]) => Number(place));
  if (places.some((place) => place > 1)) {
    const values = typedWords(words, Math.max(...places));
    return body
      .replace(NUMBERED, (_, place) => values[place - 1] ?? "")
      .replace(PLACEHOLDER, () => words)
      .trim();
  }
  // In one pass, so that a "$1" in the user's own words stays what it is.
  const filled = body.replace(PLACEHOLDER, () => words);
  const takesWords = body.search(PLACEHOLDER) !== -1;
  return (takesWords || !words ? filled : `${filled}\n\n${words}`).trim();
}

/** The prompt that "/name words" stands for; null when there is no such command. */
export async function expandCustomCommand(text: string, root?: string): Promise<string | null> {
  const typed = parseCommandText(text);
  if (!typed) return null;
  const wanted = typed.name.toLowerCase();
  const command = (await listCustomCommands(root)).find(({ name }) => name.toLowerCase() === wanted);
  return command ? fillCommandTemplate(command, typed.args) : null;
}
