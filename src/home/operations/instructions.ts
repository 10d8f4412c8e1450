/** The files in which a project tells agents how to work in it. */
import { readFileIfExists, writeFile } from "../../services/orchestrator/index.ts";

const INSTRUCTION_FILES = {
  agents: {
    path: "AGENTS.md",
    text: "# AGENTS.md\n\nProject guidance for coding agents.\n",
  },
  copilot: {
    path: ".github/copilot-instructions.md",
    text: "# Copilot instructions\n\nProject guidance for GitHub Copilot / coding agents.\n",
  },
};

/** Answers a text to show. Only a file that is truly missing is written. */
export async function openInstructions(
  kind: keyof typeof INSTRUCTION_FILES,
  openFile: (path: string) => void,
): Promise<string> {
  const { path, text } = INSTRUCTION_FILES[kind];
  let isThere: boolean;
  try {
    isThere = (await readFileIfExists(path)) !== null;
  } catch {
    return `Couldn't open ${path}.`;
  }
  try {
    if (!isThere) await writeFile(path, text);
  } catch {
    return `Couldn't create ${path}.`;
  }
  openFile(path);
  return isThere ? `Opened ${path}.` : `Created and opened ${path}.`;
}
