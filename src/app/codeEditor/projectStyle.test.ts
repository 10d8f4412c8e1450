/*
 * Small projects are written into a folder, and the style that a file gets there is compared with
 * what the settings around it say. One workspace, opened before the first test, serves all of
 * them, so files of an earlier test still lie there in a later one: the outer .editorconfig of the
 * first test also stands above the linted projects, until the last test writes another in its
 * place. Settings that are programs leave the mark `hasRun` on the global object if they are run,
 * and two tests end up looking for it.
 */
import { expect, test } from "vitest";
import { registerRoot } from "../../services/orchestrator/index.ts";
import { createRepository, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import type { FormatterOptions } from "./formatText.ts";
import { projectStyle, readEditorConfig, readTidiness } from "./projectStyle.ts";

const workspace = await openTestWorkspace();
const RUN = "globalThis.hasRun = true; export default {};";
/**
 * The width of 2 differs from the 8 in the outer .editorconfig, so a result shows which of the two
 * won.
 */
const fallback: FormatterOptions = { semi: true, singleQuote: false, tabWidth: 2, useTabs: false };

test("the nearest settings of a project decide how its files are formatted", async () => {
  writeFiles(workspace.folder, {
    ".editorconfig": "root = true\n[*]\nindent_size = 8\n[*.{md,py}]\n# Wide\nindent_style = tab\n",
    "web/.prettierrc":
      '{"semi": false, "singleQuote": true, "tabWidth": 4, "overrides": [{"files": "*.md", "options": {"tabWidth": 3}}]}',
    "web/src/a.ts": "",
    "yaml/.prettierrc":
      "semi: false\nprintWidth: 100 # columns\noverrides:\n  - files: '*.md'\n    semi: true\n",
    "manifest/package.json": '{"prettier": {"useTabs": true}}',
    "other/biome.json": "{}",
    "other/package.json": "{}",
    "terse/.prettierrc": '{"arrowParens": "avoid", "bracketSpacing": false}',
    "terse/.prettierignore": "made.ts",
    "pages/package.json":
      '{"prettier": {"overrides": [{"files": "*.html", "options": {"parser": "angular"}}]}}',
    "shared/.prettierrc.json": '"@acme/settings"',
    "sorted/.prettierrc.yaml": "plugins:\n  - sorter\n",
    "broken/.prettierrc.json": "{",
    "program/prettier.config.js": RUN,
    "named/package.yaml": "prettier: ./style.mjs",
    "named/style.mjs": RUN,
    "disguised/.prettierrc.json": '"x: /y.cjs"',
    "disguised/node_modules/x: /y.cjs": "globalThis.hasRun = true",
    "old/.prettierrc": "semi: false",
    "old/node_modules/prettier/package.json":
      '{"name": "prettier", "version": "2.8.8", "exports": {"./package.json": "./run.cjs"}}',
    "old/node_modules/prettier/run.cjs": "globalThis.hasRun = true",
  });
  // The path needn't lead to a file: web/deep/b.md, for one, is never written, and its style
  // follows from the path and the settings above it.
  const style = (path: string) => projectStyle({ path, root: workspace.folder }, fallback);
  expect(await style("web/src/a.ts")).toMatchObject({ semi: false, singleQuote: true, tabWidth: 4 });
  // web/.prettierrc says 4 for its folder and 3 for "*.md"; the override wins, and both win over
  // the 8 of the outer .editorconfig.
  expect(await style("web/deep/b.md")).toMatchObject({ tabWidth: 3 });
  // This .prettierrc names no width of indents, so the 8 comes from .editorconfig.
  expect(await style("yaml/a.ts")).toMatchObject({ semi: false, printWidth: 100, tabWidth: 8 });
  expect(await style("manifest/src/a.ts")).toMatchObject({ useTabs: true });
  // Nothing else counts beside them, also not how the file is indented now.
  expect(await style("terse/a.ts")).toEqual({
    parser: "typescript",
    arrowParens: "avoid",
    bracketSpacing: false,
    tabWidth: 8,
  });
  // No settings here name `trailingComma`: "es5" is the default of Prettier 2, which the installed
  // package gives as its version, while Prettier 3 has "all". The package's `exports` lead
  // package.json to a program, so the version has to be found without running it.
  expect(await style("old/a.ts")).toMatchObject({ semi: false, trailingComma: "es5" });
  expect(await style("pages/app.html")).toMatchObject({ parser: "angular" });
  expect(await style("terse/a.jsonc")).toMatchObject({ parser: "jsonc" });
  // Each path comes with a part of the reason for its refusal. terse/made.ts is refused though
  // terse/a.ts beside it got a style. The text in "disguised" looks like a pair in YAML, yet it
  // names a module in node_modules and has to count as a program.
  const leftAlone = {
    "terse/made.ts": ".prettierignore",
    "shared/a.ts": "@acme/settings",
    "sorted/a.ts": "“npx prettier --write 'sorted/a.ts'”",
    "program/a.ts": "a program",
    "named/a.ts": "a program",
    "disguised/a.ts": "a program",
    "broken/a.ts": "can’t be read",
    "other/src/a.ts": "biome.json",
    "Page.svelte": "of this kind",
    "page.html.erb": "of this kind",
    "old.sass": "of this kind",
  };
  // Given a string, `toThrow` asks only for a part of the message; the path beside the promise
  // names the case that failed.
  for (const [path, reason] of Object.entries(leftAlone))
    await expect(style(path), path).rejects.toThrow(reason);
  // This has to follow the loop, where the styles of "program", "named" and "disguised" are first
  // asked for.
  expect(globalThis).not.toHaveProperty("hasRun");
  // No Prettier settings apply here, so the fallback fills in and .editorconfig wins over it: 8
  // over 2, and tabs for "*.md". `toEqual` also fails on an option too many.
  expect(await style("plain/notes.md")).toEqual({
    ...fallback,
    parser: "markdown",
    tabWidth: 8,
    useTabs: true,
  });
  expect(await style("a.ts")).toEqual({ ...fallback, parser: "typescript", tabWidth: 8 });
});

test("a project whose linter keeps its style isn't formatted in another one", async () => {
  // Names a rule of style without asking for a style: `semi` is off, and `quotes` stands only in a
  // remark.
  const none =
    "export default [{ files: ['**/*.js'], rules: { 'no-undef': 'error', semi: 'off' } }]; // quotes: 1";
  const manifest = (...names: string[]) =>
    JSON.stringify({ devDependencies: Object.fromEntries(names.map((name) => [name, "1"])) });
  const nuxt = (features: string) =>
    `import { createConfigForNuxt } from '@nuxt/eslint-config/flat'; createConfigForNuxt({ features: ${features} })`;
  // "unasked" and "asked" share this package, so its dependency on a style plugin can't decide
  // between them; only the text of `features` differs.
  const nuxtFiles = {
    "node_modules/@nuxt/eslint-config/package.json": '{"dependencies": {"@stylistic/eslint-plugin": "5"}}',
  };
  // The linter is the one that the refusal has to name, and null means that the file gets a style.
  // Paths start at the project's "app" folder, so "../" puts settings one level up, where "own",
  // "outermost" and "added" test whether they still count. In "installed" the rule lies behind
  // three packages, two of which name each other: a search that doesn't remember where it has been
  // would go round in circles.
  const projects: Record<string, [linter: string | null, files: Record<string, string>]> = {
    rules: [
      "ESLint",
      { "eslint.config.js": `${RUN} [{ rules: { '@stylistic/semi': ['error', 'never'] } }]` },
    ],
    plugin: ["ESLint", { "eslint.config.ts": "import style from '@stylistic/eslint-plugin'" }],
    older: ["ESLint", { ".eslintrc.yml": "# Ours\nrules:\n  indent:\n    - error\n    - 2\n" }],
    shared: ["ESLint", { ".eslintrc": '{"extends": ["airbnb-base", "plugin:react/recommended"]}' }],
    manifest: ["ESLint", { "package.json": '{"eslintConfig": {"extends": "standard"}}' }],
    program: ["xo", { "package.json": manifest("xo") }],
    mistakes: [null, { "eslint.config.mjs": none }],
    types: [
      null,
      { "eslint.config.mjs": "import ts from 'typescript-eslint'; export default ts.configs.stylistic;" },
    ],
    globals: [null, { ".eslintrc.json": '{"extends": "eslint:recommended", "globals": {"xo": "readonly"}}' }],
    switchedOff: [
      null,
      { "eslint.config.js": "import a from '@antfu/eslint-config'; a({ stylistic: false })" },
    ],
    unasked: [null, { "eslint.config.mjs": nuxt("{}"), ...nuxtFiles }],
    asked: ["ESLint", { "eslint.config.mjs": nuxt("{ stylistic: true }"), ...nuxtFiles }],
    formatted: [null, { ".eslintrc.json": '{"extends": "airbnb"}', "package.json": manifest("prettier") }],
    settled: [null, { ".eslintrc.json": '{"extends": "airbnb"}', ".prettierrc": "{}" }],
    // Of a repository with several projects, the nearest settings count.
    own: [null, { "../.eslintrc.json": '{"extends": "xo"}', "eslint.config.js": none }],
    outermost: [null, { "../.eslintrc.json": '{"extends": "xo"}', ".eslintrc.json": '{"root": true}' }],
    added: [
      "ESLint",
      { "../.eslintrc.json": '{"extends": "xo"}', ".eslintrc.json": '{"env": {"node": true}}' },
    ],
    named: [
      "ESLint",
      {
        ".eslintrc.js": "module.exports = { extends: '../lint/base' }",
        "../lint/base.js": "module.exports = { rules: { quotes: 2 } }",
      },
    ],
    installed: [
      "ESLint",
      {
        "eslint.config.js": "import acme from '@acme/eslint-config/node'",
        "node_modules/@acme/eslint-config/package.json": '{"dependencies": {"eslint-config-acme": "1"}}',
        "node_modules/eslint-config-acme/package.json":
          '{"peerDependencies": {"@acme/eslint-config": "1", "eslint-config-last": "1"}}',
        "node_modules/eslint-config-last/package.json": "{}",
        "node_modules/eslint-config-last/rules/style.js": "exports.rules = { 'comma-dangle': [2, 'never'] }",
      },
    ],
  };
  for (const [name, [linter, files]] of Object.entries(projects)) {
    // A folder for each name keeps the "../" files of one project from standing above another.
    const folder = `linted/${name}/app`;
    writeFiles(
      workspace.folder,
      Object.fromEntries(Object.entries(files).map(([file, text]) => [`${folder}/${file}`, text])),
    );
    // Not awaited here, so that a refusal reaches `expect` as a rejection instead of ending the
    // test.
    const style = projectStyle({ path: `${folder}/src/a.js`, root: workspace.folder }, fallback);
    if (linter) await expect(style, name).rejects.toThrow(`keeps its style with ${linter}.`);
    else await expect(style, name).resolves.toBeTruthy();
  }
  expect(globalThis).not.toHaveProperty("hasRun");
});

test("an outermost .editorconfig ends what those above it say, also above the opened folder", async () => {
  const top = createRepository(workspace, "shop", {
    ".editorconfig": "[*]\ntrim_trailing_whitespace = true\n[app/**.py]\nindent_style = tab\n",
    "app/vendor/.editorconfig":
      "Root = True\n[*]\nindent_size = 3\n[*.c]\nindent_style = tab\ntab_width = 8\n",
  });
  // Beyond the repository.
  writeFiles(workspace.folder, { ".editorconfig": "[*]\ninsert_final_newline = true\n" });
  // The opened folder lies inside the repository, so the repository's own .editorconfig stands
  // above it.
  const root = `${top}/app`;
  await registerRoot(root);
  const wanted = async (path: string, at = root) => ({
    ...(await readEditorConfig({ path, root: at })),
    ...(await readTidiness({ path, root: at })),
  });
  // There is no `tabWidth`, as no size is given for these files, and `endsLastLine` is false
  // because the file that asks for it lies outside the repository.
  const own = { useTabs: true, trimsLines: true, endsLastLine: false };
  expect(await wanted("src/a.py")).toEqual(own);
  expect(await wanted("app/src/a.py", top)).toEqual(own);
  // "tools/a.py" fits "[*]" but not the section for "app", so lines are trimmed and nothing is
  // said of tabs.
  expect(await wanted("../tools/a.py")).toEqual({ trimsLines: true, endsLastLine: false });
  // "Root = True" counts in any case of letters and ends the reading here, so the trimming asked
  // for further up is lost.
  expect(await wanted("vendor/a.py")).toEqual({ tabWidth: 3, trimsLines: false, endsLastLine: false });
  // Both 3 and 8 apply to this file; with tabs, `tab_width` goes before `indent_size`.
  expect(await wanted("vendor/a.c")).toMatchObject({ tabWidth: 8, useTabs: true });
});
