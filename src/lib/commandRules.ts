/**
 * The user's allow and deny rules for shell commands, judged alike by the UI (commands that the user types)
 * and by the local service (commands that agents run).
 */

/**
 * The simple commands that a shell line is made of, those in substitutions too. null when the line does
 * something that no command name tells: it writes to a file through a redirection, or it can't be read.
 */
export function simpleCommands(line: string): string[] | null {
  const commands: string[] = [];
  let i = 0;

  function readSubstitution(end: ")" | "`"): boolean {
    i += end === ")" ? 2 : 1;
    return readList(end);
  }

  function readQuoted(): boolean {
    for (i++; i < line.length; i++) {
      if (line[i] === "\\") i++;
      else if (line[i] === '"') return true;
      else if (line[i] === "`" ? !readSubstitution("`") : line.startsWith("$(", i) && !readSubstitution(")"))
        return false;
    }
    return false;
  }

  /** Reads to the end, or to the closing character, on which it leaves `i`. */
  function readList(end?: ")" | "`"): boolean {
    let start = i;
    const push = () => {
      const command = line.slice(start, i).trim();
      if (command) commands.push(command);
    };
    for (; i < line.length; i++) {
      const char = line[i] as string;
      if (char === end) {
        push();
        return true;
      }
      if (char === "\\") i++;
      else if (char === "'") {
        i = line.indexOf("'", i + 1);
        if (i === -1) return false;
      } else if (char === '"') {
        if (!readQuoted()) return false;
      } else if (char === "`") {
        if (!readSubstitution("`")) return false;
      } else if (/^[$<>]\(/.test(line.slice(i, i + 2))) {
        if (!readSubstitution(")")) return false;
      } else if (char === ">" || line.startsWith("&>", i)) {
        const harmless = /^(&?>>?\s*\/dev\/null(?=[\s;&|)]|$)|>&\d)/.exec(line.slice(i));
        if (!harmless) return false;
        i += harmless[0].length - 1;
      } else if (/[;&|\n(){}]/.test(char)) {
        // Braces and parentheses group commands only where a command may begin.
        if (/[(){}]/.test(char) && line.slice(start, i).trim() !== "") continue;
        push();
        start = i + 1;
      }
    }
    push();
    return end === undefined;
  }

  return readList() ? commands : null;
}

/** "*" stands for any characters and "?" for one; the rule must match where the command begins. */
function matchesPattern(rule: string, command: string): boolean {
  const source = rule
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replace(/\*/g, "[\\s\\S]*")
    .replace(/\?/g, "[\\s\\S]");
  return new RegExp(`^${source}`).test(command.trimStart());
}

const isPattern = (rule: string) => /[*?]/.test(rule);

export function commandMatchesRule(rule: string, command: string, deny = false): boolean {
  if (isPattern(rule)) return matchesPattern(rule, command);
  return deny ? command.includes(rule) : command.trimStart().startsWith(rule);
}

export interface RuleLists {
  allow: readonly string[];
  deny: readonly string[];
}

/** Deny rules first. An allow rule names one command: each part of a longer line needs one of its own. */
export function judgeCommand(rules: RuleLists, command: string): "deny" | "allow" | "unknown" {
  const parts = simpleCommands(command);
  const lines = [command, ...(parts ?? [])];
  if (rules.deny.some((rule) => lines.some((line) => commandMatchesRule(rule, line, true)))) return "deny";
  const allowed =
    parts !== null &&
    parts.length > 0 &&
    parts.every((part) => rules.allow.some((rule) => commandMatchesRule(rule, part)));
  return allowed ? "allow" : "unknown";
}
