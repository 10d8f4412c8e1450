/**
 * The files that a command of a project starts: what stands in them is as good as the command itself. Whoever has agreed
 * to the one has seen the other as it was; a pull or somebody's branch may change it.
 */
import { quoteShellArg } from "./quoteShellArg.ts";

export interface NamedScript {
  path: string;
  /** What stands in it now, as git names contents. */
  content: string;
  /** What was committed there; "" for a file that no branch can have brought. */
  committed: string;
}

const SEPARATORS = /[\s'"`;&|()<>=]+/;
/** Hooks and servers name the project by variables. */
const PROJECT = /^\$\{?\w+\}?\//;

/** They take a program from the project's packages, or else from where its settings say. */
const PACKAGE_RUNNER = /(^|\/)(npx|npm|pnpx|pnpm|yarn|bunx?)$/;
const RUNNER_SETTINGS = [".npmrc", ".yarnrc.yml", ".pnpmfile.cjs", "bunfig.toml"];

/** Python looks for a module in the folder that it starts in before all others. */
const modulePlaces = (name: string): string[] =>
  [".py", "/__main__.py", "/__init__.py"].map((end) => name.replaceAll(".", "/") + end);

/** Where in the project lies what the command may start, or what decides about it. */
export function placesNamedBy(command: string): string[] {
  const words = command.split(SEPARATORS).map((word) => word.replace(PROJECT, ""));
  const named = words.filter((word) => /[./]/.test(word) && !/^[-/~$]/.test(word));
  // Other editors keep a hook's script beside its file.
  const scripts = named.flatMap((word) => [word, `.cursor/${word}`]);
  const modules = words.filter((_, index) => words[index - 1] === "-m").flatMap(modulePlaces);
  const places = [...scripts, ...modules];
  if (!words.some((word) => PACKAGE_RUNNER.test(word))) return places;
  const packages = words.filter((word) => /^[\w@]/.test(word));
  return [...places, ...RUNNER_SETTINGS, ...packages.map((name) => `node_modules/.bin/${name}`)];
}

/** A link's own content says nothing of what it leads to. */
const LOOK = `[ -f "$file" ] && (
  content=$(git hash-object --no-filters -- "$file") && cd -P "$(dirname "$file")" || exit
  set -- $(git -c core.fsmonitor=false --literal-pathspecs ls-files -s -- "$(basename "$file")" 2>/dev/null)
  case $1 in 120000) set -- link link ;; esac
  printf '%s %s %s\\n' "$content" "\${2:--}" "$file"
)`;

/** A shell line for the project's folder, whose output `readScripts` takes; null for a command that can't name any. */
export function lookForScripts(command: string): string | null {
  const places = placesNamedBy(command);
  return places.length > 0 ? `for file in ${places.map(quoteShellArg).join(" ")}; do ${LOOK}; done; :` : null;
}

export const readScripts = (output: string): NamedScript[] =>
  [...output.matchAll(/^(\S+) (\S+) (.+)$/gm)].map(([, content = "", committed = "", path = ""]) => ({
    path,
    content,
    committed: committed === "-" ? "" : committed,
  }));

/**
 * What others have changed since the user saw it. What the user changes here goes on running, also once it is
 * committed, as long as it is kept as known. Without `known` whatever is there counts.
 */
export const changedScripts = (known: readonly string[] | undefined, scripts: readonly NamedScript[]) =>
  scripts.filter(
    ({ path, content, committed }) =>
      known && committed && ![content, committed].some((one) => known.includes(`${path} ${one}`)),
  );

const MOST_CONTENTS = 20;

/** `known` itself when there is nothing new. */
export const withScripts = (known: readonly string[], scripts: readonly NamedScript[]): readonly string[] =>
  scripts.reduce((all, { path, content }) => {
    const entry = `${path} ${content}`;
    if (all.includes(entry)) return all;
    const ofFile = all.filter((one) => one.startsWith(`${path} `));
    const tooOld = ofFile.slice(0, Math.max(0, ofFile.length + 1 - MOST_CONTENTS));
    return [...all.filter((one) => !tooOld.includes(one)), entry];
  }, known);
