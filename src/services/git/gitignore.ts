import { baseName } from "../../lib/paths.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { type GitActionResult, runAction, runQuery } from "./run.ts";

const GITIGNORE_TEMPLATE = `# OS / editor
.DS_Store
Thumbs.db
*.swp

# Dependencies
node_modules/

# Build output
dist/
build/
out/
.next/
target/

# Logs
*.log

# Environment / secrets
.env
.env.*
!.env.example
`;
const NOISY_NAMES = new Set([
  ".DS_Store",
  "Thumbs.db",
  "node_modules",
  "dist",
  "build",
  "out",
  ".next",
  "target",
]);

/** Whether files that rarely belong into a repository are among the paths. */
export function hasNoisyPaths(paths: readonly string[]): boolean {
  return paths.map(baseName).some((name) => name.endsWith(".log") || NOISY_NAMES.has(name));
}

export async function hasGitignore(root?: string): Promise<boolean> {
  return (await runQuery("test -f .gitignore && echo yes || echo no", root))?.trim() === "yes";
}

export async function createGitignore(root?: string): Promise<GitActionResult> {
  const result = await runAction(
    `test -f .gitignore && echo __exists__ || printf '%s' ${quoteShellArg(GITIGNORE_TEMPLATE)} > .gitignore 2>&1`,
    root,
  );
  return result.output.trim() === "__exists__" ? { ok: false, output: ".gitignore already exists." } : result;
}

/** Shell text that adds a line to a file. A last line without a newline stays a line of its own. */
export function appendLineScript(line: string, file: string): string {
  return `{ [ -z "$(tail -c 1 ${file} 2>/dev/null)" ] || echo; printf '%s\\n' ${quoteShellArg(line)}; } >> ${file}`;
}

/** Rules count for what lies below their file: one for a file beside the root goes into a folder above. */
export function appendToGitignore(pattern: string, root?: string): Promise<GitActionResult> {
  const [up = ""] = /^(?:\.\.\/)*/.exec(pattern) ?? [];
  return runAction(`${appendLineScript(pattern.slice(up.length), `${up}.gitignore`)} 2>&1`, root);
}
