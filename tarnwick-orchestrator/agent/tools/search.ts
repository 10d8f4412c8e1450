/*
 * Searches with ripgrep, in the contents of files or by their names. Both tools open the place,
 * choose their options and leave the rest to `ripgrep`. That runs the program in the workspace
 * root, drops ignored files line by line, puts paths into their shown form and cuts the result to
 * size.
 */
import { spawn } from "node:child_process";
import path from "node:path";
import { createInterface } from "node:readline";
import { rgPath } from "@vscode/ripgrep";
import { z } from "zod";
import { shorten } from "../../../src/lib/shorten.ts";
import { commandEnvironment } from "../../workspace/shell.ts";
import type { AgentFolders, FilePlace } from "../agentFolders.ts";
import { defineTool, ToolError } from "../tool.ts";

const MAX_LINES = 300;
const MAX_CHARACTERS = 30_000;

/** The first lines of ripgrep's output without those of ignored files; it is stopped when there are more. */
function ripgrep(
  options: string[],
  { absolute, shown }: FilePlace,
  { root, isIgnored }: AgentFolders,
  signal: AbortSignal,
): Promise<string> {
  // ripgrep prints paths in the form of its target, so a relative target gives short paths and an
  // absolute one gives full paths, which are shortened below.
  const target = path.isAbsolute(shown) ? absolute : shown;
  // The `.git` glob comes after the caller's options because the last matching glob wins, so a
  // caller's glob can't bring that folder back. After "--" a target with a leading dash is no
  // option.
  const args = ["--no-config", "--hidden", "--color=never", ...options, "--glob=!.git", "--", target];
  return new Promise((resolve, reject) => {
    const child = spawn(rgPath, args, {
      cwd: root,
      env: commandEnvironment(),
      stdio: ["ignore", "pipe", "pipe"],
      signal,
    });
    const lines: string[] = [];
    let characters = 0;
    let complaint = "";
    createInterface({ input: child.stdout }).on("line", (line) => {
      // Matches have their file's path before a zero character; a list of files is nothing but paths.
      const [file = "", ...match] = line.split("\0");
      if (isIgnored(path.resolve(root, file))) return;
      const name = file.startsWith(absolute)
        ? shown + file.slice(absolute.length)
        : file.replace(/^\.\//, "");
      // For a match this turns the path "src/a.ts" and the rest "1:const first = 3;" into
      // "src/a.ts:1:const first = 3;".
      lines.push([name, ...match].join(":"));
      characters += line.length;
      // Ignored files don't count towards the limits. The 301st line is what proves that there is
      // more; further lines may still arrive after the kill and are cut off below.
      if (lines.length > MAX_LINES || characters > MAX_CHARACTERS) child.kill();
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      complaint = (complaint + text).slice(0, 2000);
    });
    // An abort through `signal` arrives here too; a later close changes nothing, as the promise is
    // already settled.
    child.on("error", reject);
    // After the kill above the code is null, so the lines collected so far are still given as the
    // result.
    child.on("close", (code) => {
      // 1: nothing found; 2 with output: some files couldn't be read.
      if (code === 2 && lines.length === 0) reject(new ToolError(complaint.trim() || "The search failed."));
      else {
        const more = lines.length > MAX_LINES ? "\n(there is more; narrow the search)" : "";
        resolve(shorten(lines.slice(0, MAX_LINES).join("\n"), MAX_CHARACTERS) + more || "Nothing found.");
      }
    });
  });
}

export const grepTool = defineTool({
  name: "grep",
  access: "read",
  isParallel: true,
  description: "Searches file contents with a regular expression. Files that git ignores are left out.",
  parameters: z.object({
    pattern: z.string().describe("Regular expression in ripgrep's syntax"),
    path: z.string().default(".").describe("File or folder to search"),
    glob: z.string().optional().describe('Only files like this, for example "*.ts"'),
    ignore_case: z.boolean().default(false),
    context: z.int().min(0).max(10).default(0).describe("Lines to show around each match"),
  }),
  async run({ pattern, path: place, glob, ignore_case, context }, { folders, ask, signal }) {
    const target = await folders.open(place, "read", ask);
    // `--null` sets the zero character at which `ripgrep` splits path and match. A line over 400
    // columns is shown as a preview instead of being left out.
    const args = [
      "--line-number",
      "--no-heading",
      "--null",
      "--sort=path",
      "--max-columns=400",
      "--max-columns-preview",
    ];
    if (glob) args.push(`--glob=${glob}`);
    if (ignore_case) args.push("--ignore-case");
    if (context) args.push(`--context=${context}`);
    // Joined to its option by "=", a pattern such as "-x" isn't taken for an option.
    return ripgrep([...args, `--regexp=${pattern}`], target, folders, signal);
  },
});

export const findFilesTool = defineTool({
  name: "find_files",
  access: "read",
  isParallel: true,
  description: "Finds files by name. Files that git ignores are left out.",
  parameters: z.object({
    pattern: z.string().describe('Glob such as "*.test.ts" or "src/**/index.*"'),
    path: z.string().default(".").describe("Folder to search"),
  }),
  async run({ pattern, path: place }, { folders, ask, signal }) {
    const target = await folders.open(place, "read", ask);
    return ripgrep(["--files", "--sort=path", `--glob=${pattern}`], target, folders, signal);
  },
});
