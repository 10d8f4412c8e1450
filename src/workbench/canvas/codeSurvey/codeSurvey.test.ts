/*
 * Checks the survey of a project from small invented paths and source texts, with no files read.
 * The first cases test single steps: category, badge, module, lane, imports, exports and risks.
 * The later ones join these steps, so that paths and import specifiers run through module naming
 * and link counting into a graph, a data flow or the docs. Many expected lists are compared in
 * order, so sorting and the order of first appearance are part of what is checked.
 */
import { describe, expect, it, test } from "vitest";
import { classifyChangedFile } from "../../../lib/changeCategory.ts";
import { surveyDataFlow } from "./dataFlow.ts";
import { surveyDocs } from "./docs.ts";
import { exportedSymbols } from "./exportedSymbols.ts";
import { extractImportSpecifiers, resolveRelativeImport } from "./imports.ts";
import { languageBadge } from "./languageBadge.ts";
import { buildModuleGraph, foldModuleGraph, layoutModuleGraph } from "./moduleGraph.ts";
import { inTurns, laneOfModule, moduleOfPath } from "./modules.ts";
import { packageNames } from "./packages.ts";
import { flagRiskyLines, riskLevel, riskScore } from "./risks.ts";

test.each([
  ["docs/api.test.mjs", "tests"],
  ["src/styles/theme.css", "styles"],
  ["docs/config.json", "docs"],
  ["src/index.mjs", "boilerplate"],
  ["types/window.d.ts", "boilerplate"],
  ["src/regenerated.py", "boilerplate"],
  [".eslintrc", "config"],
  ["app.config.mjs", "config"],
  ["deploy/Dockerfile", "config"],
  ["src/contest/x.py", "core"],
])("a change of %s counts as %s", (path, category) => expect(classifyChangedFile(path)).toBe(category));

// The label comes from the last part of the file's name alone: the dot in `docs.v2` plays no role,
// and an empty extension falls back to "?".
test.each([
  ["docs.v2/Makefile", "MAKE"],
  ["archive.tar.gz", "GZ"],
  ["Data.JSON", "JSON"],
  ["odd.", "?"],
])("%s is marked %s", (path, label) => expect(languageBadge(path).label).toBe(label));

// `packages/ui/index.mjs` has no `src` below its package, so no prefix is cut and "packages"
// itself is the module. "store" counts as data only as a whole word, which is why "stores" falls
// through to domain.
test.each([
  ["src/main.py", "(root)", "domain"],
  ["src/components/button.py", "components", "ui"],
  ["packages/ui/src/button/x.go", "button", "domain"],
  ["packages/ui/index.mjs", "packages", "domain"],
  ["src/store/cart.py", "store", "data"],
  ["src/stores/cart.py", "stores", "domain"],
  ["src/lib/stripe-client.go", "lib", "external"],
  ["src/app.py", "(root)", "ui"],
])("%s lies in the module %s and the lane %s", (path, module, lane) =>
  expect([moduleOfPath(path), laneOfModule(path)]).toEqual([module, lane]),
);

it("reads what scripts and Python import, and finds it from the importing file", () => {
  const text = `import { a,
  b } from './x';
export * from "../y.ts"; const z = require( "z" ); await import("./late")
from .models import User
import os.path`;
  // Script imports come before Python ones because the patterns run one after the other over the
  // whole text.
  expect(extractImportSpecifiers(text)).toEqual(["./x", "../y.ts", "z", "./late", ".models", "os.path"]);
  expect(resolveRelativeImport("src/a/b.py", "../c/d")).toBe("src/c/d");
  expect(resolveRelativeImport("index.py", "./x")).toBe("x");
});

it("knows the exported names of declarations and of lists", () => {
  // Declarations precede lists even where the list stands first in the text, and `b as c` is known
  // by its outer name.
  expect(
    exportedSymbols("export { a, b as c };\nexport default async function main() {}\nexport type Props = 1;"),
  ).toEqual(["main", "Props", "a", "c"]);
});

describe("risks", () => {
  // Numbers the added lines from 1, as `newLine` is what a flag reports as its `line`.
  const added = (...texts: string[]) => ({
    lines: texts.map((text, index) => ({ type: "add", text, newLine: index + 1 })),
  });

  test.each([
    ["const x = y as any;", /any/],
    ["user!.name", /Non-null/],
    ["eval(text)", /eval/],
    ["try { a() } catch {}", /Empty catch/],
    ["const kind = a ? b ? 1 : 2 : 3;", /ternary/],
    ["const API_KEY = 1", /secret/],
    // What only looks like it.
    ["if (size(a) !== size(b)) return;", undefined],
    ["page.$eval(selector, read)", undefined],
    ["{ name: user?.name ?? other?.name, age: 1 }", undefined],
  ])("%s", (text, reason) => {
    const [flag] = flagRiskyLines(added(text));
    if (reason) expect(flag?.why).toMatch(reason);
    else expect(flag).toBeUndefined();
  });

  it("looks at added lines only and stops at six", () => {
    const lines = added(...Array.from({ length: 9 }, (_, index) => `  eval(${index})`)).lines;
    // The deleted line has the same text as the first added one, so only `line: 1` below shows
    // that it was passed over. The expected text has also lost its indentation.
    const flags = flagRiskyLines({ lines: [{ type: "del", text: "eval(0)" }, ...lines] });
    expect(flags).toHaveLength(6);
    expect(flags[0]).toMatchObject({ line: 1, text: "eval(0)" });
  });

  it("scores by kind, size and flags", () => {
    const score = (additions: number, deletions: number, category: "core" | "tests", flags = 0) =>
      riskScore({ additions, deletions }, category, flags);
    // These three scores also pin the levels: 40 is still low, 42 is already medium and 78 is
    // high.
    expect([score(12, 0, "core"), score(1, 0, "core"), score(600, 200, "tests")]).toEqual([42, 40, 78]);
    expect([42, 40, 78].map(riskLevel)).toEqual(["medium", "low", "high"]);
    // Two flags raise the same change from 40 to 58.
    expect(score(1, 0, "core", 2)).toBe(58);
  });
});

const file = (path: string, ...specifiers: string[]) => ({ path, specifiers });

describe("the module graph", () => {
  // Takes the same steps as the real graph, in an area of 640 by 420, and keeps the layers by
  // module id for short comparisons.
  const layersOf = (files: ReturnType<typeof file>[]) => {
    const { nodes, edges } = buildModuleGraph(
      files.map(({ path }) => path),
      files,
    );
    const graph = layoutModuleGraph(nodes, edges, 640, 420);
    return { edges, graph, layers: Object.fromEntries(graph.nodes.map(({ id, layer }) => [id, layer])) };
  };

  it("stands from importers to imported, without links into a module itself or to nothing", () => {
    const { edges, graph, layers } = layersOf([
      file("src/window/main.ts", "../app/a.ts", "../lib/b.ts", "./own.ts", "../gone/x.ts"),
      file("src/app/a.ts", "../lib/b.ts", "../lib/c.ts"),
      file("src/lib/b.ts"),
    ]);
    // `lib` is imported by `window` in layer 0 and by `app` in layer 1; the higher one counts, so
    // it stands in layer 2.
    expect(layers).toEqual({ window: 0, app: 1, lib: 2 });
    expect(edges).toContainEqual({ from: "app", to: "lib", weight: 2 });
    // window to app, window to lib and app to lib. `./own.ts` stays within its module, and `gone`
    // has no files and thus no node.
    expect(edges).toHaveLength(3);
    // Three layers would have (640 - 80 - 150) / 2 = 205 between them, so the minimum of 220
    // applies: 40, 260, 480.
    expect(graph.nodes.map(({ x }) => x)).toEqual([40, 260, 480]);
  });

  it("can be read as a whole beside a text, however many layers it has", () => {
    // Each module imports the next, which makes 24 layers of one box; the last import leads to a
    // module that does not exist.
    const chain = Array.from({ length: 24 }, (_, n) => file(`m${n}/x.ts`, `../m${n + 1}/x`));
    const { nodes, width, height } = foldModuleGraph(layersOf(chain).graph.nodes, 420, 640);
    // In a single line the graph would be 5290 wide, a scale of about 0.08. Three columns per line
    // make it 670 by 716, a scale of about 0.63.
    expect(Math.min(420 / width, 640 / height)).toBeGreaterThan(0.5);
    // No two boxes may share a place after folding.
    expect(new Set(nodes.map(({ x, y }) => `${x} ${y}`)).size).toBe(24);
  });

  it("gives modules that import each other a place too", () => {
    // The search begins at `a`, marks it 0 and goes to its importer `b`, which finds that 0 and
    // becomes 1; `a` then becomes 2. The result depends on the order of the nodes.
    expect(layersOf([file("a/x.ts", "../b/x"), file("b/x.ts", "../a/x")]).layers).toEqual({ a: 2, b: 1 });
  });
});

it("follows the names of the project's own packages", () => {
  const files = [
    file("src/material/tabs.ts", "@ng/cdk", "@ng/cdk/a11y", "@ng/cdkish", "~/forms/x", "react"),
    file("src/cdk/a11y/x.ts"),
    file("src/forms/x.ts"),
  ];
  const paths = files.map(({ path }) => path);
  // The comment in front makes this invalid as plain JSON, so the names are found only if comments
  // are stripped first.
  const json = (path: string, content: object) => ({ path, content: `// mine\n${JSON.stringify(content)}` });
  const packages = packageNames(
    [
      json("src/cdk/package.json", { name: "@ng/cdk" }),
      json("tsconfig.json", { compilerOptions: { baseUrl: "./src", paths: { "~/*": ["./*"] } } }),
      { path: "broken/package.json", content: "{" },
    ],
    paths,
  );
  expect(buildModuleGraph(paths, files, packages).edges).toEqual([
    { from: "material", to: "cdk", weight: 2 },
    { from: "material", to: "forms", weight: 1 },
  ]);
});

it("tells the packages of a workspace apart", () => {
  const files = [file("packages/web/src/index.ts", "@my/core"), file("packages/core/src/index.ts")];
  const paths = files.map(({ path }) => path);
  const names = packageNames([{ path: "packages/core/package.json", content: '{"name":"@my/core"}' }], paths);
  // By folders alone both files would be "(root)" and the import would vanish as one within a
  // module. With two packages present, the package names are used instead.
  expect(buildModuleGraph(paths, files, names).edges).toEqual([{ from: "web", to: "core", weight: 1 }]);
});

it("counts what crosses from one lane to another", () => {
  const files = [file("src/views/list.ts", "../store/list.ts"), file("src/store/list.ts")];
  const { lanes, edges } = surveyDataFlow(
    files.map(({ path }) => path),
    files,
  );
  // Lanes keep their fixed order, data before ui, although the view comes first in the paths;
  // lanes without files are left out.
  expect(lanes.map(({ lane, modules }) => [lane, modules[0]?.name])).toEqual([
    ["data", "store"],
    ["ui", "views"],
  ]);
  expect(edges).toEqual([{ from: "ui", to: "data", weight: 1 }]);
});

it("documents modules by what they export, the largest first", () => {
  const paths = ["package.json", "src/b/one.ts", "src/a/one.ts", "src/a/two.css"];
  const docs = surveyDocs(paths, "# Hello", [{ path: "src/a/one.ts", content: "export const one = 1;" }]);
  // `package.json` is missing here because config files do not count towards the languages.
  expect(docs.langMix.map(({ label, n }) => `${label} ${n}`)).toEqual(["TS 2", "CSS 1"]);
  // `a` has two files; the other two tie and keep the order in which their paths appeared.
  expect(docs.modules.map(({ name }) => name)).toEqual(["a", "(root)", "b"]);
  expect(docs.modules[0]?.api).toEqual([{ file: "one.ts", symbols: ["one"] }]);
});

it("lets a reader of the first files meet every module", () => {
  // Sorting by turn is stable, so within each round the modules keep the order of their first
  // file.
  expect(inTurns(["a/1", "a/2", "a/3", "b/1", "c/1"])).toEqual(["a/1", "b/1", "c/1", "a/2", "a/3"]);
});
