/**
 * Builds Markdown documents, such as rules, skills and project guides, from a prompt by pattern
 * matching. Several take the task behind the prompt's lead-in, reuse it in title and description,
 * and put a header block in front. Two others gather files that stand in the prompt under headings
 * of their name. The result depends on the prompt alone, and no state is kept.
 */
const sentence = (text: string) => `${text.charAt(0).toUpperCase()}${text.slice(1).replace(/\.$/, "")}.`;
const slug = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 48)
    .replace(/-$/, "") || "untitled";

const document = (header: Record<string, string | boolean>, body: string) => {
  // JSON quoting escapes quotes and line breaks, so a task of several lines still fills one header
  // line; true and false stay bare.
  const lines = Object.entries(header).map(
    ([key, value]) => `${key}: ${typeof value === "string" ? JSON.stringify(value) : value}`,
  );
  return `---\n${lines.join("\n")}\n---\n\n${body}`;
};
/**
 * Drops the lead-in up to the first colon of the first line: "Write a rule: use tabs" leaves "use
 * tabs".
 */
const taskOf = (prompt: string) => prompt.replace(/^[^:\n]+:\s*/, "").trim();
/** "use tabs, no semicolons" becomes one point each. */
const points = (text: string) =>
  text
    .split(/[;\n]|,\s+|\s+and\s+/)
    .filter((part) => part.trim())
    .map((part) => `- ${sentence(part.trim())}`)
    .join("\n");

export function ruleFile(prompt: string): string {
  const task = taskOf(prompt);
  const extension = /\b(?:\*?\.)?(tsx?|jsx?|py|go|rs|css|md|sql)\b(?= files?)/i.exec(task)?.[1];
  const header = { description: task, globs: extension ? `**/*.${extension}` : "", alwaysApply: !extension };
  return document(header, `# ${sentence(task).slice(0, -1)}\n\n${points(task)}`);
}

export function skillFile(prompt: string): string {
  const task = taskOf(prompt);
  return document(
    { name: slug(task), description: sentence(task) },
    `# ${sentence(task).slice(0, -1)}\n\n## When to use\n\nUse this skill when the task is to ${task}.\n\n## Steps\n\n1. Look at what is there already.\n2. Do the work:\n${points(task).replace(/^/gm, "   ")}\n3. Check the result and report it.`,
  );
}

export function subagentFile(prompt: string): string {
  const task = taskOf(prompt);
  return document(
    { name: slug(task), description: sentence(task) },
    `You are specialised in one task: ${task}.\n\n- Work on nothing else.\n- Read the files concerned before you change them.\n- Finish with a short list of what you found or changed, with file paths.`,
  );
}

export function commandFile(prompt: string): string {
  const [, name = "command", task = ""] = /named "([^"]*)":\s*([\s\S]*)/.exec(prompt) ?? [];
  return document({ description: sentence(task || name) }, `${sentence(task || name)}\n\n$ARGUMENTS`);
}

export function migratedSkill(prompt: string): string {
  // With the m flag $ would match at each line end, so (?![\s\S]) stands for the end of the
  // prompt. The file headings need a name with a dot and no space, which keeps a rule's own
  // headings like "# Style" inside its text.
  const sources = [...prompt.matchAll(/^# (\S+\.\w+|\.\w+)\n([\s\S]*?)(?=\n\n# \S+\.\w+\n|(?![\s\S]))/gm)];
  const rules = sources.map(([, file, text = ""]) => {
    const body = text.replace(/^\s*---\n[\s\S]*?\n---\n/, "").trim();
    return `## From ${file}\n\n${body}`;
  });
  const header = {
    name: "project-rules",
    description: "The rules of this project, gathered from its rule files.",
  };
  return document(
    header,
    `# Project rules\n\nFollow these whenever you work in this project.\n\n${rules.join("\n\n")}`,
  );
}

/** From the package and readme files that come with the request. */
export function projectGuide(prompt: string): string {
  // The name goes into a pattern, so callers escape its dots. An absent file gives an empty
  // string, which the checks below take as false.
  const file = (name: string) =>
    new RegExp(`^# ${name}\\n([\\s\\S]*?)(?=\\n\\n# [\\w.]+\\.\\w+\\n|(?![\\s\\S]))`, "m").exec(
      prompt,
    )?.[1] ?? "";
  const manifest = file("package\\.json");
  // Names are matched rather than parsed, so a manifest that breaks off inside its scripts still
  // yields those before the break.
  const scripts = [
    ...(/"scripts"\s*:\s*\{([^}]*)/.exec(manifest)?.[1] ?? "").matchAll(/"([\w:-]+)"\s*:/g),
  ].map((match) => match[1]);
  const name =
    /"name"\s*:\s*"([^"]+)"/.exec(manifest)?.[1] ??
    /^#\s+(.+)/m.exec(file("README\\.md"))?.[1] ??
    "This project";
  const about =
    /"description"\s*:\s*"([^"]+)"/.exec(manifest)?.[1] ??
    file("README\\.md")
      .split("\n")
      .find((line) => line.trim() && !/^[#<![]/.test(line.trim())) ??
    "See the source for what it does.";
  const others: [string, string[]][] = [
    ["pyproject\\.toml", ["pytest"]],
    ["Cargo\\.toml", ["cargo build", "cargo test"]],
    ["go\\.mod", ["go build ./...", "go test ./..."]],
  ];
  const commands = [
    ...(manifest ? ["npm install", ...scripts.map((script) => `npm run ${script}`)] : []),
    ...others.flatMap(([manifestName, lines]) => (file(manifestName) ? lines : [])),
  ];
  const list = commands.map((command) => `- \`${command}\``).join("\n") || "- None found.";
  return `# ${name}\n\n${about}\n\n## Commands\n\n${list}\n\n## Conventions\n\n- Follow the style of the files around your change.\n- Run the tests before you finish.`;
}
