/** What kind of work a changed file is, so that a reviewer sees the code that does something first. */
export const CHANGE_CATEGORY_ORDER = ["core", "tests", "config", "styles", "boilerplate", "docs"] as const;
export type ChangeCategory = (typeof CHANGE_CATEGORY_ORDER)[number];

/**
 * Typed over the whole union, so a category added to the order above doesn't compile until it has
 * an entry here.
 */
export const CHANGE_CATEGORY_INFO: Record<ChangeCategory, { label: string; hint: string; color: string }> = {
  core: { label: "Core Logic", hint: "Behaviour-bearing source — review closely.", color: "#58a6ff" },
  tests: { label: "Tests", hint: "Specs & fixtures verifying the change.", color: "#3fb950" },
  config: { label: "Config & Build", hint: "Build, deps, and environment wiring.", color: "#d29922" },
  styles: { label: "Styles", hint: "Presentation — low logical risk.", color: "#bc8cff" },
  docs: { label: "Docs", hint: "Prose & references.", color: "#8b949e" },
  boilerplate: { label: "Boilerplate", hint: "Barrels, types & generated scaffolding.", color: "#6e7681" },
};

/** The first that fits a lower-case path decides. */
const RULES: [ChangeCategory, RegExp][] = [
  ["tests", /(?:^|\/)(?:__tests__|tests?)\/|\.(?:test|spec)\.[cm]?[jt]sx?$/],
  ["styles", /\.(?:css|scss|sass|less|styl)$/],
  ["docs", /\.(?:mdx?|markdown|rst|txt|adoc)$|(?:^|\/)docs?\//],
  ["config", /\.(?:json|ya?ml|toml|ini|cfg|lock|env)$|(?:^|\/)\.[^/]*rc(?:\.[a-z]+)?$/],
  ["config", /\.config\.[cm]?[jt]s$|(?:^|\/)(?:dockerfile|makefile|\.gitignore)$/],
  ["boilerplate", /\.d\.ts$|(?:^|\/)(?:index|barrel)\.[cm]?[jt]sx?$|(?:^|\/)migrations?\/|generated/],
];

/**
 * Where several rules fit, their order counts: "tests/index.ts" is "tests" though it also fits
 * "boilerplate", and "docs/conf.json" is "docs", not "config".
 */
export function classifyChangedFile(path: string): ChangeCategory {
  // The patterns know lower case only; without this, "Dockerfile" and "README.MD" would match none
  // of them.
  const text = path.toLowerCase();
  // A path that no rule fits, such as "src/app.py", counts as "core", so unknown kinds of files
  // land among the code to look at first.
  return RULES.find(([, pattern]) => pattern.test(text))?.[0] ?? "core";
}
