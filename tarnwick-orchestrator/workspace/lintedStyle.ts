/**
 * Which linter keeps the style of a project's files. Its settings can be a program, which doesn't run here: what counts is
 * what they say, and what the shared settings say that they name.
 */
import { globSync, readFileSync, realpathSync, statSync } from "node:fs";
import path from "node:path";
import { foldersAbove } from "./roots.ts";

/** Linters with a style of their own. */
const PROGRAMS = ["standard", "semistandard", "ts-standard", "xo"];
/** The nearest of these counts alone; older ones add to those above them, up to one that says otherwise. */
const SETTINGS = ["js", "mjs", "cjs", "ts", "mts", "cts"].map((ending) => `eslint.config.${ending}`);
const OLDER_SETTINGS = ["", ".js", ".cjs", ".yaml", ".yml", ".json"].map((ending) => `.eslintrc${ending}`);
const IS_OUTERMOST = /\broot["']?\s*:\s*true\b/;
/** Beside the quoted texts, in which the same signs mean something else. */
const COMMENT = /((["'`])(?:\\.|(?!\2)[^\\])*\2)|\/\/.*|\/\*[\s\S]*?\*\/|(?<!\S)#.*/g;
/** One that isn't switched off. */
const STYLE_RULE =
  /(?<![\w-])(?:arrow-parens|brace-style|comma-dangle|indent|jsx-quotes|key-spacing|object-curly-spacing|operator-linebreak|quote-props|quotes|semi|space-before-function-paren)["']?\s*:(?![\s[-]*["']?(?:off|0)\b)/;
/** Where the style of shared settings is a choice. */
const WITH_STYLE = /\bstylistic["']?\s*:\s*(?:true|\{)/;
const NO_STYLE = /\b(?:stylistic\s*:\s*false|noStyle\s*:\s*true)\b/;
/** Known also where they aren't installed yet. */
const SHARED_STYLE =
  /^(?:@stylistic|@antfu\/eslint-config|(?:eslint-config-)?(?:airbnb|neostandard|semistandard|standard|xo))(?![a-z])/;
/** A set of rules whose style has to be asked for. */
const PLAIN_UNLESS_ASKED = "@nuxt/eslint-config";
const FORMATTER = /^(?:prettier|(?:@[\w-]+\/)?eslint-(?:config|plugin)-prettier)$/;

interface Manifest {
  dependencies?: object;
  devDependencies?: object;
  peerDependencies?: object;
  eslintConfig?: object;
}

function readManifest(folder: string): Manifest {
  try {
    return JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8")) as Manifest;
  } catch {
    return {};
  }
}

const readCode = (file: string) => readFileSync(file, "utf8").replace(COMMENT, "$1");
const isFile = (file: string) => statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;

/** The package behind a shortened name in the settings: "acme/react" for "eslint-config-acme/react", "@acme" for "@acme/eslint-config". */
function packageOf(name: string): string {
  const [first = "", second = ""] = name.split("/");
  if (!first.startsWith("@")) return first.replace(/^(?!eslint-config-)/, "eslint-config-");
  if (/^eslint-config\b/.test(second)) return `${first}/${second}`;
  return `${first}/eslint-config${second && `-${second}`}`;
}

/** `known`: files and packages that were read before; some name each other. */
function isStyledPackage(name: string, user: string, known: Set<string>): boolean {
  if (name === PLAIN_UNLESS_ASKED) return false;
  const places = foldersAbove(user).map((folder) => path.join(folder, "node_modules", name));
  const found = places.find((place) => isFile(path.join(place, "package.json")));
  // Where each package has a folder of its own, what it needs lies beside that.
  const folder = found && realpathSync(found);
  if (!folder || known.has(folder)) return false;
  known.add(folder);
  const { dependencies, peerDependencies } = readManifest(folder);
  const needed = Object.keys({ ...dependencies, ...peerDependencies });
  if (needed.some((other) => FORMATTER.test(other))) return false;
  if (needed.some((other) => SHARED_STYLE.test(other))) return true;
  const exclude = (place: string) => path.basename(place) === "node_modules";
  const files = globSync("**/*.{js,cjs,mjs,json}", { cwd: folder, exclude });
  if (files.some((file) => STYLE_RULE.test(readCode(path.join(folder, file))))) return true;
  return needed.some((other) => /\beslint-config\b/.test(other) && isStyledPackage(other, folder, known));
}

/** `file`: the one in which the settings stand. */
function setsStyle(settings: string, file: string, known = new Set([file])): boolean {
  if (NO_STYLE.test(settings)) return false;
  if (WITH_STYLE.test(settings) || STYLE_RULE.test(settings)) return true;
  const names = new Set(settings.match(/[@\w./-]+(?!["']?\s*:|[@\w./-])/g));
  return [...names].some((name) => {
    if (!name.startsWith("."))
      return SHARED_STYLE.test(name) || isStyledPackage(packageOf(name), file, known);
    // Other files of the project are its code.
    if (!name.includes("lint")) return false;
    const base = path.resolve(path.dirname(file), name);
    const other = ["", ".js", ".cjs", ".json"].map((ending) => base + ending).find(isFile);
    if (!other || known.has(other)) return false;
    return setsStyle(readCode(other), other, known.add(other));
  });
}

/** By its name for the user. undefined where there is none, or a formatter beside it. */
export function findStylingLinter(file: string): string | undefined {
  const folders = foldersAbove(file).map((folder) => {
    const { dependencies, devDependencies, eslintConfig } = readManifest(folder);
    return { folder, needed: Object.keys({ ...dependencies, ...devDependencies }), eslintConfig };
  });
  if (folders.some(({ needed }) => needed.some((name) => FORMATTER.test(name)))) return undefined;
  for (const { folder, needed, eslintConfig } of folders) {
    const program = needed.find((name) => PROGRAMS.includes(name));
    if (program) return program;
    const own = [...SETTINGS, ...OLDER_SETTINGS].find((name) => isFile(path.join(folder, name)));
    const settings = own ? readCode(path.join(folder, own)) : JSON.stringify(eslintConfig ?? {});
    if (setsStyle(settings, path.join(folder, own ?? "package.json"))) return "ESLint";
    if ((own && SETTINGS.includes(own)) || IS_OUTERMOST.test(settings)) return undefined;
  }
  return undefined;
}
