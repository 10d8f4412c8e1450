/*
 * Turns free text into something a program or a person can go on with, by patterns alone: a plan
 * into lanes as JSON, a conversation into a short note, a request into one shell command. The
 * three exported functions share no state and don't call each other.
 */
import { quoteShellArg } from "../../../src/lib/quoteShellArg.ts";

/** The items of a plan, as the lanes that the application can build side by side. */
export function planLanes(prompt: string): string {
  const plan = /<plan>\n([\s\S]*?)\n<\/plan>/.exec(prompt)?.[1] ?? "";
  // Indented lines below an item belong to it, so "- [ ] Add api" with an indented "with tests" is
  // one item, without its checkbox.
  const items = [...plan.matchAll(/^(?:[-*]|\d+[.)])\s+(?:\[.\]\s*)?(.+(?:\n[ \t]+\S.*)*)/gm)].map((match) =>
    (match[1] ?? "").trim(),
  );
  // A plan without a list is one goal, even when it is empty. So there is at least one goal, and
  // the size below is never zero.
  const goals = items.length ? items : [plan.trim()];
  // This gives at most five lanes: 12 items make a size of 3, and so four lanes.
  const size = Math.ceil(goals.length / 5);
  const groups = Array.from({ length: Math.ceil(goals.length / size) }, (_, index) =>
    goals.slice(index * size, (index + 1) * size),
  );
  const filesOf = (text: string): string[] => text.match(/[\w./-]+\.\w{1,5}\b/g) ?? [];
  const lanes = groups.map((group, index) => ({
    key: String.fromCharCode(97 + index),
    name:
      (group[0] ?? "")
        .replace(/[`*_]/g, "")
        .split(/[.:\n]/)[0]
        ?.slice(0, 40) ?? "",
    goal: group.join("\n"),
  }));
  // A lane looks only at the lanes before it, so the dependencies can't form a circle.
  return JSON.stringify(
    lanes.map((lane, index) => ({
      ...lane,
      // Lanes that name the same file wait for each other.
      depends_on: lanes
        .slice(0, index)
        .filter((other) => filesOf(other.goal).some((file) => filesOf(lane.goal).includes(file)))
        .map(({ key }) => key),
    })),
  );
}

export function handoff(prompt: string): string {
  // The match is greedy: a closing tag quoted inside the conversation doesn't end it early.
  const transcript = /<conversation>([\s\S]*)<\/conversation>/.exec(prompt)?.[1] ?? prompt;
  const lines = transcript
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  // Headings announce what comes.
  const goal = lines.find((line) => !line.endsWith(":")) ?? "not recorded";
  const files = [
    ...new Set(transcript.match(/\b[\w-]+(?:\/[\w.-]+)*\.(?:[jt]sx?|py|go|rs|md|json|css|html|sh)\b/g) ?? []),
  ];
  // Empty sections drop out. The last state is cut from its front, so the newest 1500 characters
  // stay.
  return [
    `Goal: ${goal}`,
    files.length ? `Files mentioned: ${files.slice(0, 20).join(", ")}` : "",
    lines.length ? `Last state:\n${lines.slice(-12).join("\n").slice(-1500)}` : "",
  ]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * The first match wins, so the narrow patterns must stand before the wide ones: "find files named
 * a.txt" would also fit the text search below it, and "run the tests" must reach `npm test` before
 * the last entry takes "the tests" as a command.
 */
const SHELL: [RegExp, (match: RegExpExecArray) => string][] = [
  [/(?:find|search).* (?:named|called) (\S+)/i, ([, name = ""]) => `find . -name ${quoteShellArg(name)}`],
  [
    /(?:search|grep|find)(?: for)? (?:the text )?["']?(.+?)["']?(?: in .*)?$/i,
    ([, text = ""]) => `grep -rn ${quoteShellArg(text)} .`,
  ],
  [/(?:how (?:big|large)|disk|size)/i, () => "du -sh ."],
  [/(?:biggest|largest)/i, () => "du -ah . | sort -rh | head -n 20"],
  [/(?:list|show).*(?:hidden|all files)/i, () => "ls -la"],
  [/(?:list|show).*(?:files|folder|directory)/i, () => "ls"],
  [/(?:git|repo).*(?:status|changes)|what changed/i, () => "git status"],
  [/(?:git )?(?:log|history|commits)/i, () => "git log --oneline -n 20"],
  [
    /(?:make|create).*(?:folder|directory) (?:named |called )?(\S+)/i,
    ([, name = ""]) => `mkdir -p ${quoteShellArg(name)}`,
  ],
  [/(?:port) (\d+)/i, ([, port]) => `lsof -i :${port}`],
  [/\btests?\b/i, () => "npm test"],
  [/^run (.+)/i, ([, command = ""]) => command],
];

export function shellCommand(request: string): string {
  for (const [pattern, build] of SHELL) {
    const match = pattern.exec(request.trim());
    if (match) return build(match);
  }
  // The answer is a shell comment, and only the request's first line goes in, because a second
  // line would no longer be part of the comment.
  return `# The practice model knows no command for: ${request.trim().split("\n")[0]}`;
}
