import { accessSync, constants } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";

export interface ServerCommand {
  command: string;
  args: string[];
}

const LANGUAGE_IDS: Record<string, string> = {
  ".ts": "typescript",
  ".mts": "typescript",
  ".cts": "typescript",
  ".tsx": "typescriptreact",
  ".js": "javascript",
  ".mjs": "javascript",
  ".cjs": "javascript",
  ".jsx": "javascriptreact",
  ".py": "python",
  ".rs": "rust",
  ".go": "go",
};

export const languageIdOf = (file: string, fallback: string): string =>
  LANGUAGE_IDS[path.extname(file).toLowerCase()] ?? fallback;

/** Servers that people install themselves, the most capable first. */
const INSTALLED: Record<string, ServerCommand[]> = {
  python: [
    { command: "pyright-langserver", args: ["--stdio"] },
    { command: "basedpyright-langserver", args: ["--stdio"] },
    { command: "pylsp", args: [] },
  ],
  rust: [{ command: "rust-analyzer", args: [] }],
  go: [{ command: "gopls", args: [] }],
};

function isOnPath(command: string): boolean {
  return (process.env.PATH ?? "").split(path.delimiter).some((folder) => {
    try {
      accessSync(path.join(folder, command), constants.X_OK);
      return folder !== "";
    } catch {
      return false;
    }
  });
}

/** null when the computer has no server for the language. */
export function findServerCommand(language: string): ServerCommand | null {
  if (language === "typescript") {
    const compiler = path.dirname(createRequire(import.meta.url).resolve("typescript/package.json"));
    return { command: process.execPath, args: [path.join(compiler, "bin", "tsc"), "--lsp", "--stdio"] };
  }
  return INSTALLED[language]?.find(({ command }) => isOnPath(command)) ?? null;
}
