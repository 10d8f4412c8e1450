/**
 * The user's allow and deny rules for shell commands, judged alike by the UI (commands that the user types)
 * and by the local service (commands that agents run).
 */

/** Beyond a mere name an expansion has quotes of its own, which may mean something else than they seem to. */
const EXPANSION = /\$\{(?!\w+\})/y;
/** What hides the text behind it from a reader that doesn't know the whole language of shells. */
const UNREADABLE = /<<|\$'|(?<![^\s;&|()])#/y;
/** What follows must end the word: shells take ">&2x" for a file of that name. */
const HARMLESS_REDIRECTION = /(&?>>?[ \t]*\/dev\/null|>&\d)(?=[ \t\n;&|)<>]|$)/y;

/** A backslash before a line break: shells read on as if neither were there. */
const withoutLineJoins = (text: string) => text.replace(/\\\n/g, "");

/**
 * The simple commands that a shell line is made of, those in substitutions too. null when the line does
 * something that no command name tells: it writes to a file through a redirection, or it can't be read for
 * certain.
 */
export function simpleCommands(line: string): string[] | null {
  const commands: string[] = [];
  let i = 0;

  const matchHere = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = i;
    return pattern.exec(line)?.[0];
  };

  function readSubstitution(): boolean {
    i += 2;
    return readList(true);
  }

  function readBackquotes(): boolean {
    const end = line.indexOf("`", i + 1);
    const inner = line.slice(i + 1, end);
    // A backslash may begin another substitution within.
    const parts = end === -1 || inner.includes("\\") ? null : simpleCommands(inner);
    if (!parts) return false;
    commands.push(...parts);
    i = end;
    return true;
  }

  function readQuoted(): boolean {
    for (i++; i < line.length; i++) {
      const char = line[i];
      if (char === '"') return true;
      if (char === "\\") i++;
      else if (matchHere(EXPANSION)) return false;
      else if (char === "`" ? !readBackquotes() : line.startsWith("$(", i) && !readSubstitution())
        return false;
    }
    return false;
  }

  /** Reads to the end, or to the closing parenthesis of a substitution, on which it leaves `i`. */
  function readList(inSubstitution: boolean): boolean {
    let start = i;
    const readSoFar = () => withoutLineJoins(line.slice(start, i)).trim();
    const push = () => {
      const command = readSoFar();
      if (command) commands.push(command);
    };
    for (; i < line.length; i++) {
      const char = line[i] as string;
      if (char === ")" && inSubstitution) {
        push();
        return true;
      }
      if (matchHere(UNREADABLE) || matchHere(EXPANSION)) return false;
      if (char === "\\") i++;
      else if (char === "'") {
        i = line.indexOf("'", i + 1);
        if (i === -1) return false;
      } else if (char === '"') {
        if (!readQuoted()) return false;
      } else if (char === "`") {
        if (!readBackquotes()) return false;
      } else if (/^[$<>]\(/.test(line.slice(i, i + 2))) {
        if (!readSubstitution()) return false;
      } else if (char === ">" || line.startsWith("&>", i)) {
        const harmless = matchHere(HARMLESS_REDIRECTION);
        if (!harmless) return false;
        i += harmless.length - 1;
      } else if (/[;&|\n(){}]/.test(char)) {
        // Braces and parentheses group commands only where a command may begin.
        if (/[(){}]/.test(char) && readSoFar() !== "") {
          // A "(" behind a name would define a function, and give the command's name another meaning.
          if (char === "(") return false;
          continue;
        }
        push();
        start = i + 1;
      }
    }
    push();
    return !inSubstitution;
  }

  return readList(false) ? commands : null;
}

/** "*" stands for any characters and "?" for one; the rule must match where the command begins. */
function matchesPattern(rule: string, command: string): boolean {
  const source = rule
    .replace(/[.+^${}()|[\]\\]/g, "\\$&")
    .replace(/\*/g, "[\\s\\S]*")
    .replace(/\?/g, "[\\s\\S]");
  return new RegExp(`^${source}`).test(command.trimStart());
}

/** "git diff" allows no "git difftool", which is another command. */
const beginsWith = (command: string, rule: string): boolean =>
  command.startsWith(rule) && (/\W$/.test(rule) || /^(\s|$)/.test(command.slice(rule.length)));

const isPattern = (rule: string) => /[*?]/.test(rule);

const ASSIGNMENT = /^\s*\w+\+?=/;

export function commandMatchesRule(rule: string, command: string, deny = false): boolean {
  // In "ls=1 rm x" the name that a rule allows is a variable's.
  if (!deny && ASSIGNMENT.test(command) && !/^\*|=/.test(rule)) return false;
  if (isPattern(rule)) return matchesPattern(rule, command);
  return deny ? command.includes(rule) : beginsWith(command.trimStart(), rule);
}

export interface RuleLists {
  allow: readonly string[];
  deny: readonly string[];
}

/** Shells take any number of blanks between words. */
const withSingleBlanks = (text: string) => withoutLineJoins(text).replace(/[ \t]+/g, " ");
/** To a shell, `pu''sh`, `pu$'s'h` and `pu\sh` are `push`. */
const withoutQuotes = (text: string) => text.replace(/\$?['"]|\\/g, "");

/** Deny rules first. An allow rule names one command: each part of a longer line needs one of its own. */
export function judgeCommand(rules: RuleLists, command: string): "deny" | "allow" | "unknown" {
  const parts = simpleCommands(command);
  // What can't be read may still be forbidden: there, every possible beginning counts.
  const written = [command, ...(parts ?? command.split(/[;&|\n(){}`]/))].map(withSingleBlanks);
  const lines = [...written, ...written.map(withoutQuotes)];
  const isDenied = (rule: string) =>
    lines.some((line) => commandMatchesRule(withSingleBlanks(rule), line, true));
  if (rules.deny.some(isDenied)) return "deny";
  const allowed =
    parts !== null &&
    parts.length > 0 &&
    parts.every((part) => rules.allow.some((rule) => commandMatchesRule(rule, part)));
  return allowed ? "allow" : "unknown";
}

const DANGEROUS =
  /\b(rm\s+-[a-z]*f[a-z]*|sudo|chmod\s+-R|chown\s+-R|mkfs|dd\s+if=|git\s+push\s+.*--force|git\s+reset\s+--hard|drop\s+(table|database))\b|:\(\)\s*\{|curl\s+[^|]*\|\s*(sh|bash)|>\s*\/dev\//i;

/** For whoever is asked about a command: it says nothing of the others that they are harmless. */
export const looksDangerous = (command: string): boolean => DANGEROUS.test(command);

export const DANGER_WARNING = "This command may modify your system or data. Review it before running.";
