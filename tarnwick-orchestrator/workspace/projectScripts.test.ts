/*
 * Checks in a temporary git repository which changed files count for a command. What
 * `findProjectScripts` finds first becomes the known state through `withScripts`; then a row's
 * files are written over the baseline, and `changedScripts` must name exactly the expected paths.
 * Versions and the settings that matter vary separately, so that a row can change one without the
 * other.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, realpathSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { changedScripts, withScripts } from "../../src/lib/projectScripts.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { findProjectScripts } from "./projectScripts.ts";

/**
 * The returned function can be called again: it writes over or beside the earlier files of the
 * same repository and answers its root.
 */
function repository() {
  const root = realpathSync(tempFolder());
  const git = (...args: string[]) => execFileSync("git", args, { cwd: root });
  git("init", "-q");
  return (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
      writeFileSync(path.join(root, name), text);
    }
    // Staging is enough to put the files into git's index, and a commit would need a user name.
    git("add", "-A");
    return root;
  };
}

const manifest = (version: string, check: string) =>
  JSON.stringify({
    version,
    scripts: { check, lint: "eslint ." },
    "lint-staged": { "*.ts": "node tools/lint.ts" },
  });

/**
 * Version 2.0.0 with the unchanged check doesn't count by itself, so what a row expects rests on
 * `parts`.
 */
const settings = (parts: object) =>
  JSON.stringify({ ...(JSON.parse(manifest("2.0.0", "node tools/check.ts")) as object), ...parts });

const pnpm = (version: string, shell: string) =>
  `packages:\n  - shop\ncatalog:\n  eslint: ${version}\n\n  # For all.\n  vite: 7.0.0\nscriptShell: ${shell}\n`;

/**
 * The version also stands in a multi-line string, below a line that looks like the header of
 * pylint's table. A reader that took it for one would see pylint's settings change with 2.0.0,
 * where the rows expect nothing.
 */
const python = (version: string, hook: string) => `# Its "shop".
[project]
version = "${version}" # """
[tool.pylint.main]
init-hook = "${hook}" # """
[tool.black]
exclude = '''
[tool.pylint]
${version}'''
[tool.poetry.group."dev".dependencies]
x = "${version}"
`;

test.each([
  // A package's new version comes in every day.
  ["npm run check", { "package.json": manifest("2.0.0", "node tools/check.ts") }, []],
  ["npm run check", { "package.json": manifest("1.0.0", "node theirs.js") }, ["package.json"]],
  ["npm ci", { "package.json": '{ "scripts": { "prepare": "node theirs.js" } }' }, ["package.json"]],
  ["npm run check", { "tools/lists.ts": "theirs" }, ["tools/lists.ts"]],
  ["node tools/check.ts", { "src/app.ts": "theirs", "README.md": "theirs", "yarn.lock": "theirs" }, []],
  ["yarn lint", { ".eslintrc.cjs": "theirs", "yarn.lock": "theirs" }, [".eslintrc.cjs"]],
  ["go vet ./...", { "go.mod": "theirs", "go.sum": "theirs" }, []],
  ["cargo clippy", { "Cargo.toml": "theirs" }, []],
  ["cargo clippy", { ".cargo/config.toml": "theirs" }, [".cargo/config.toml"]],
  ["pnpm lint", { "pnpm-workspace.yaml": pnpm("2.0.0", "sh") }, []],
  ["pnpm lint", { "pnpm-workspace.yaml": pnpm("1.0.0", "./theirs") }, ["pnpm-workspace.yaml"]],
  // Settings that a program shares a file with others for.
  ["npx prettier --write .", { "package.json": settings({ prettier: "./theirs.cjs" }) }, ["package.json"]],
  [
    "npx eslint@9 .",
    { "package.json": settings({ eslintConfig: { parser: "./theirs" } }) },
    ["package.json"],
  ],
  ["npx eslint .", { "package.json": settings({ jest: {}, dependencies: { eslint: "9" } }) }, []],
  ["npx prettier .", { "tools/plugin.cjs": "theirs" }, ["tools/plugin.cjs"]],
  ["yarn lint", { ".yarn/releases/yarn.cjs": "theirs" }, [".yarn/releases/yarn.cjs"]],
  ["npx lint-staged", { "tools/lint.ts": "theirs" }, ["tools/lint.ts"]],
  ["pylint shop", { "pyproject.toml": python("1.0.0", "theirs()") }, ["pyproject.toml"]],
  ["pylint shop", { "pyproject.toml": python("2.0.0", "") }, []],
  ["uv run ruff check", { "pyproject.toml": python("2.0.0", "theirs()") }, []],
  ["flake8", { "setup.cfg": "[flake8:local-plugins]\nextension = X = theirs" }, ["setup.cfg"]],
  ["mypy shop", { "setup.cfg": "[flake8]\nmax-line-length = 99" }, []],
  // What is only read, for agents to know.
  ["cat TODO.md", { "TODO.md": "theirs" }, []],
  ["python3 tools/report.py", { "tools/names.py": "theirs" }, ["tools/names.py"]],
  // The project's own code changes all the time.
  ["python3 tools/report.py", { "shop/prices.py": "theirs" }, []],
])("for %s, of %j these count: %j", async (command, news, expected) => {
  const commit = repository();
  // The files lead to one another: `npm run check` runs tools/check.ts, whose "./lists.js" stands
  // for tools/lists.ts, so a change there counts. README.md is named there only in a comment and
  // doesn't. Likewise tools/report.py imports names.py from beside it, which counts, and
  // shop/prices.py, which doesn't.
  const root = commit({
    "package.json": manifest("1.0.0", "node tools/check.ts"),
    "pyproject.toml": python("1.0.0", ""),
    "tools/lint.ts": "",
    ".prettierrc": '{ "plugins": ["./tools/plugin.cjs"] }',
    "tools/plugin.cjs": "",
    ".yarnrc.yml": "yarnPath: .yarn/releases/yarn.cjs",
    ".yarn/releases/yarn.cjs": "",
    "tools/check.ts": 'import { all } from "./lists.js"; // See README.md',
    "tools/lists.ts": "",
    "tools/report.py": "import names\nfrom shop.prices import cheap\n",
    "tools/names.py": "",
    "shop/prices.py": "",
    "src/app.ts": "",
    "README.md": "",
    "yarn.lock": "",
    "pnpm-workspace.yaml": pnpm("1.0.0", "sh"),
    ...{ "go.mod": "", "go.sum": "", "Cargo.toml": "", "TODO.md": "" },
  });
  const known = withScripts([], await findProjectScripts(command, root));
  // Unchanged files must give no difference, or the one below would say little about the row.
  expect(changedScripts(known, await findProjectScripts(command, root))).toEqual([]);
  commit(news as Record<string, string>);
  // `known` still holds the baseline here, and `path` is a field of each result, not the module.
  const changed = changedScripts(known, await findProjectScripts(command, root)).map(({ path }) => path);
  expect(changed).toEqual(expected);
});
