import { execFileSync, spawn, spawnSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { OfferList } from "../../src/lib/orchestratorApi.ts";
import { git } from "../../src/services/testing/localService.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

import { watchFolder } from "../workspace/folderWatch.ts";
import { takeLoginEnvironment } from "../workspace/loginEnvironment.ts";
import { watchFiles } from "./fileChanges.ts";
import { LanguageServers } from "./languageServers.ts";
import { modulesIn } from "./mentions.ts";
import { lacksProjectCompiler } from "./projectCompiler.ts";
import { checkedFolderOf, harmlessPython, pythonProjectOf } from "./projectPython.ts";
import { findMissingTool, findServerCommand } from "./serverCommands.ts";
import { SilentError, unlessSilent } from "./silence.ts";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;

beforeAll(async () => {
  folders = testFolders();
  writeFileSync(path.join(folders.root, "tsconfig.json"), "{}");
  writeFileSync(path.join(folders.root, "price.ts"), "/** In cents. */\nexport const price = 5;\n");
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  await stop();
  folders.remove();
});

/** For programs that are made for the servers. */
const made = () => path.join(folders.base, "made");

test("the server for TypeScript answers about text that isn't saved", async () => {
  expect(await client.json("/v1/lsp/health?lang=typescript")).toMatchObject({ available: true });
  expect(await client.json("/v1/lsp/health?lang=cobol")).toMatchObject({ available: false });
  const text = 'import { price } from "./price.ts";\nconst 你 = "🙂", total = price * 2;\n';
  const place = {
    lang: "typescript",
    path: "shop.ts",
    text,
    line: 1,
    character: text.split("\n")[1]?.indexOf("price"),
  };
  expect(await client.json("/v1/lsp/hover", place)).toMatchObject({
    contents: expect.stringContaining("In cents."),
  });
  expect(await client.json("/v1/lsp/definition", place)).toEqual([
    { path: "price.ts", line: 1, character: 13 },
  ]);
  const own = { ...place, line: 1, character: 6 };
  expect(await client.json("/v1/lsp/definition", own)).toEqual([{ path: "", line: 1, character: 6 }]);
  const edit = JSON.stringify(await client.json("/v1/lsp/rename", { ...place, new_name: "cost" }));
  expect(edit).toContain('"newText":"cost"');
  expect(await client.json("/v1/lsp/hover", { ...place, line: 2, character: 0 })).toBeNull();
});

test("offers know what is imported, and bring their imports", async () => {
  const write = (name: string, text: string) => writeFileSync(path.join(folders.root, name), text);
  write("lantern.ts", "/** Never out. */\nexport const lanternOil = { price: 5, brand: 'sun' };\n");
  write("fill.ts", "export const fillLantern = (liters: number, isHot = false) => liters && isHot;\n");
  const ask = (path: string, text: string, more = {}, operation = "offers") => {
    const rows = text.split("\n");
    const place = { lang: "typescript", path, text, line: rows.length - 1, character: rows.at(-1)?.length };
    return client.json<OfferList>(`/v1/lsp/${operation}`, { ...place, ...more });
  };
  const labels = ({ items }: OfferList) => items.map(({ label }) => label);
  for (const file of ["asking.ts", "asking.js"]) {
    const used = 'import { lanternOil } from "./lantern.ts";\nlanternOil.';
    expect(labels(await ask(file, used, { trigger: "." }))).toEqual(["price", "brand"]);
  }

  write("asking.ts", "export {};\n");
  const whole = async () => {
    const { list, items } = await ask("asking.ts", "export {};\nlanternO");
    const index = items.findIndex(({ label }) => label === "lanternOil");
    return ask("asking.ts", "", { offer: { list, index } });
  };
  const newText = expect.stringMatching(/^import \{ lanternOil \} from "\.\/lantern/);
  await expect.poll(whole).toMatchObject({ additionalTextEdits: [{ newText }] });
  // Without a letter there are thousands.
  expect(await ask("asking.ts", "export {};\n")).toMatchObject({ isIncomplete: true });

  const call = 'import { fillLantern } from "./fill.ts";\nfillLantern(5, ';
  expect(await ask("asking.ts", call, {}, "parameters")).toMatchObject({
    signatures: [{ label: expect.stringContaining("isHot?: boolean"), activeParameter: 1 }],
  });
});

test("whoever types on gets only the last offers, as a server that has just started would work off all", async () => {
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const file = path.join(folders.root, "hasty.ts");
  const ask = (text: string) =>
    servers.get("typescript", folders.root)?.offers({ file, text, line: 0, character: text.length });
  const found = await Promise.all(["M", "Ma", "Mat", "Math"].map(ask));
  expect(found.map((offers) => offers?.items.some(({ label }) => label === "Math"))).toEqual([
    undefined,
    undefined,
    undefined,
    true,
  ]);
});

test("names that a text uses without importing them are imported", async () => {
  writeFileSync(path.join(folders.root, "lamp.ts"), "export const lampColor = 'red';\nexport {};\n");
  const place = { lang: "typescript", path: "shade.ts", line: 0, character: 0 };
  writeFileSync(path.join(folders.root, "shade.ts"), "export {};\n");
  const edit = await client.json("/v1/lsp/imports", { ...place, text: "export const shade = lampColor;\n" });
  expect(JSON.stringify(edit)).toMatch(/import \{ lampColor \} from [^,]*lamp/);
  expect(await client.json("/v1/lsp/imports", { ...place, text: "export const shade = 1;\n" })).toEqual([]);
});

test("the server for TypeScript tells what is wrong in a text", async () => {
  const problems = (text: string) =>
    client.json<{ message: string; range: { start: object } }[]>("/v1/lsp/diagnostics", {
      lang: "typescript",
      path: "wrong.ts",
      text,
      line: 0,
      character: 0,
    });
  expect(await problems("const price = 5;\nexport const wrong: string = price;\n")).toMatchObject([
    { message: expect.stringContaining("not assignable"), range: { start: { line: 1, character: 13 } } },
  ]);
  expect(await problems("const price = 5;\nexport const right = price;\n")).toEqual([]);
});

test("a text is checked against what stands in the editors of other files", async () => {
  writeFileSync(path.join(folders.root, "bulb.ts"), "export const bulb = 5;\n");
  const text = 'import { bulb } from "./bulb";\nexport const light: string = bulb;\n';
  const place = { lang: "typescript", path: "light.ts", text, line: 0, character: 0 };
  const problems = (...unsaved: string[]) =>
    client.json("/v1/lsp/diagnostics", {
      ...place,
      unsaved: unsaved.map((content) => ({ path: "bulb.ts", content })),
    });
  expect(await problems('export const bulb = "warm";\n')).toEqual([]);
  // It was given up, or never saved.
  expect(await problems()).toMatchObject([{ message: expect.stringContaining("not assignable") }]);
});

test("a component is missing only where the project's own checker misses it", async () => {
  const app = path.join(folders.root, "vue");
  mkdirSync(path.join(app, "node_modules/vue-tsc"), { recursive: true });
  writeFileSync(path.join(app, "App.vue"), "<template><p>Lamp</p></template>\n");
  const names = ["./App.vue", "./Gone.vue", "@/Other.vue", "./Page.svelte"];
  writeFileSync(path.join(app, "Page.svelte"), "<p>Lamp</p>\n");
  const text = names.map((name, index) => `export { default as c${index} } from "${name}";\n`).join("");
  const asked = { lang: "typescript", path: "vue/main.ts", text, line: 0, character: 0 };
  const found = await client.json<{ range: { start: { line: number } } }[]>("/v1/lsp/diagnostics", asked);
  expect(found.map(({ range }) => names[range.start.line])).toEqual(["./Gone.vue", "./Page.svelte"]);
});

test("what a project forbids is an error, as in its build", async () => {
  const strict = path.join(folders.root, "strict");
  mkdirSync(strict);
  writeFileSync(path.join(strict, "tsconfig.json"), '{ "compilerOptions": { "noUnusedLocals": true } }');
  const place = {
    lang: "typescript",
    path: "strict/a.ts",
    text: "const a = 1;\nexport {};\n",
    line: 0,
    character: 0,
  };
  writeFileSync(path.join(strict, "a.ts"), place.text);
  expect(await client.json("/v1/lsp/diagnostics", place)).toMatchObject([{ code: 6133, severity: 1 }]);
});

test("a rename goes by the other files as they are on disk, not as they were asked about before", async () => {
  const [lamp, power] = ["lamp.ts", "power.ts"].map((name) => path.join(folders.root, name)) as [
    string,
    string,
  ];
  const before = 'import { power } from "./power.ts";\nexport const level = power * 2;\n';
  writeFileSync(lamp, before);
  writeFileSync(power, "export const power = 3;\n");
  const asked = { lang: "typescript", line: 0, character: 10 };
  await client.json("/v1/lsp/hover", { ...asked, path: "lamp.ts", text: before });
  writeFileSync(lamp, `// A new line.\n${before}`);
  // Such a mark stands in no editor.
  const marked = 'import { power } from "./power.ts"; power;\n';
  writeFileSync(path.join(folders.root, "marked.ts"), `\uFEFF${marked}`);
  await client.json("/v1/lsp/hover", { ...asked, path: "marked.ts", text: marked });
  const place = { ...asked, path: "power.ts", text: "export const power = 3;\n", character: 14 };
  type Edits = Record<string, { range: { start: { line: number; character: number } } }[]>;
  const { changes } = await client.json<{ changes: Edits }>("/v1/lsp/rename", {
    ...place,
    new_name: "watts",
  });
  const startsIn = (name: string) =>
    Object.entries(changes)
      .find(([uri]) => uri.endsWith(name))?.[1]
      .map(({ range }) => range.start);
  expect(startsIn("lamp.ts")?.map(({ line }) => line)).toEqual([1, 2]);
  expect(startsIn("marked.ts")?.map(({ character }) => character)).toEqual([9, 36]);
});

test("a rename without a project file reaches the files that nobody has opened", async () => {
  const scripts = path.join(folders.base, "scripts");
  mkdirSync(path.join(scripts, "lib"), { recursive: true });
  const text = "export const lamp = 1;\n";
  writeFileSync(path.join(scripts, "lib/lamp.ts"), text);
  writeFileSync(path.join(scripts, "user.ts"), 'import { lamp } from "./lib/lamp";\nconsole.log(lamp);\n');
  const servers = new LanguageServers(made());
  const place = { file: path.join(scripts, "lib/lamp.ts"), text, line: 0, character: 14 };
  const edit = await servers.get("typescript", scripts)?.rename(place, "lantern");
  await servers.stopAll();
  expect(JSON.stringify(edit)).toContain("user.ts");
});

test("a name of the language's own library isn't renamed", async () => {
  const project = path.join(folders.base, "promises");
  mkdirSync(project);
  const text = [
    "export class Job<T> extends Promise<T> {",
    "  override catch<R = never>(failed?: ((reason: any) => R | PromiseLike<R>) | null): Promise<T | R> {",
    "    return super.catch(failed);",
    "  }",
    "}",
    "Promise.resolve(1).catch(() => {});",
  ].join("\n");
  const file = path.join(project, "job.ts");
  writeFileSync(file, text);
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const rename = (line: number, character: number) =>
    servers.get("typescript", project)?.rename({ file, text, line, character }, "fresh");
  expect([await rename(5, 20), await rename(1, 12)]).toEqual([null, null]);
  expect(await rename(0, 14)).not.toBeNull();
});

test("a name that a built package declares isn't renamed without its source", async () => {
  const project = path.join(folders.base, "declared");
  mkdirSync(path.join(project, "dist"), { recursive: true });
  const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
  write("dist/area.js", "export const area = ({ width }) => width * width;\n");
  write("dist/area.d.ts", "export declare const area: (of: { width: number }) => number;\n");
  write("shapes.d.ts", "interface Shape { depth: number }\n");
  const text = [
    'import { area } from "./dist/area.js";',
    "area({ width: 2 });",
    "export const shape: Shape = { depth: 1 };",
  ].join("\n");
  write("use.ts", text);
  write("tsconfig.json", "{}");
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const rename = (line: number, character: number) =>
    servers
      .get("typescript", project)
      ?.rename({ file: path.join(project, "use.ts"), text, line, character }, "fresh");
  expect(await rename(1, 8)).toBeNull();
  expect(JSON.stringify(await rename(2, 31))).toContain("shapes.d.ts");
});

test("what others change in files that nobody has opened counts at once", async () => {
  const file = (name: string) => path.join(folders.root, name);
  writeFileSync(file("unopened.ts"), "export const a1 = 5;\n");
  const text =
    'import { a1 } from "./unopened";\nimport { b } from "./missing";\nexport const all = [a1, b];\n';
  writeFileSync(file("user.ts"), text);
  const place = { lang: "typescript", path: "user.ts", text, line: 0, character: 0 };
  const problems = async () =>
    (await client.json<{ message: string }[]>("/v1/lsp/diagnostics", place)).map(({ message }) => message);
  expect(await problems()).toEqual([expect.stringContaining("./missing")]);
  writeFileSync(file("missing.ts"), "export const b = 1;\n");
  await expect.poll(problems).toEqual([]);
  writeFileSync(file("unopened.ts"), "export const renamed = 5;\n");
  await expect.poll(problems).toEqual([expect.stringContaining("a1")]);
  rmSync(file("missing.ts"));
  await expect.poll(problems).toHaveLength(2);

  // Replaced whole and moved at once, while other files change.
  writeFileSync(file("unopened.ts"), "export const a1 = 5;\n");
  writeFileSync(file("missing.ts"), "export const b = 1;\n");
  await expect.poll(problems).toEqual([]);
  writeFileSync(file("busy.ts"), "");
  await delay(20);
  writeFileSync(file("next.ts"), "export const b = 2;\n");
  renameSync(file("next.ts"), file("missing.ts"));
  renameSync(file("missing.ts"), file("moved.ts"));
  await expect.poll(problems).toEqual([expect.stringContaining("./missing")]);

  // Replaced and then deleted, a moment apart.
  writeFileSync(file("missing.ts"), "export const b = 1;\n");
  await expect.poll(problems).toEqual([]);
  await delay(500);
  writeFileSync(file("next.ts"), "export const b = 2;\n");
  renameSync(file("next.ts"), file("missing.ts"));
  await delay(30);
  rmSync(file("missing.ts"));
  await expect.poll(problems).toEqual([expect.stringContaining("./missing")]);
});

test("a program that ends at once is no server", async () => {
  const project = path.join(folders.base, "rusty");
  const bin = path.join(project, "tools");
  mkdirSync(bin, { recursive: true });
  writeFileSync(path.join(bin, "rust-analyzer"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  vi.stubEnv("PATH", `${bin}${path.delimiter}${path.dirname(process.execPath)}:/usr/bin:/bin`);
  const servers = new LanguageServers(made());
  const heard = vi.fn();
  servers.onNews(project, heard);
  try {
    expect(servers.isAvailable("rust", project, true)).toBe(true);
    const place = { file: path.join(project, "main.rs"), text: "", line: 0, character: 0 };
    await expect(servers.get("rust", project, true)?.diagnostics(place)).rejects.toThrow();
    await expect.poll(() => servers.isAvailable("rust", project, true)).toBe(false);
    expect(servers.get("rust", project, true)).toBeNull();
    expect(heard).toHaveBeenCalled();
    expect(servers.hasFailed("rust", project, true)).toBe(true);
    servers.tryAgain(project);
    expect(servers.isAvailable("rust", project, true)).toBe(true);
  } finally {
    vi.unstubAllEnvs();
    await servers.stopAll();
  }
});

/**
 * Notes what it hears, and tells by itself what it finds when it builds the project: as the real one after each save,
 * which ends a build that is at work.
 */
const BUILDING_SERVER = `#!${process.execPath}
const { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } = require("node:fs");
const { pathToFileURL } = require("node:url");
const say = (message) => {
  const text = JSON.stringify({ jsonrpc: "2.0", ...message });
  process.stdout.write("Content-Length: " + text.length + "\\r\\n\\r\\n" + text);
};
const ANSWERS = {
  initialize: { capabilities: { textDocumentSync: { openClose: true, change: 1, save: {} }, diagnosticProvider: {} } },
  "textDocument/diagnostic": { kind: "full", items: [] },
};
const WATCHERS = {
  id: "files",
  method: "workspace/didChangeWatchedFiles",
  registerOptions: { watchers: [{ globPattern: { baseUri: pathToFileURL(".").href, pattern: "**/*.rs" } }] },
};
const filesHere = () => Object.fromEntries(readdirSync(".").map((name) => [pathToFileURL(name).href, []]));
let building;
const build = () => {
  mkdirSync("target", { recursive: true });
  for (const name of ["generated.rs", "crate.d"]) writeFileSync("target/" + name, "");
  clearTimeout(building);
  building = setTimeout(tellFound, 500);
};
const tellFound = () => {
  const names = readdirSync(".");
  const isBroken = names.includes("no-workspace");
  const status = isBroken ? { health: "error", message: "No workspace" } : { health: "ok" };
  say({ method: "experimental/serverStatus", params: status });
  for (const name of names.filter((name) => /\\.(rs|toml)$/.test(name))) {
    const [message] = /wrong/.exec(readFileSync(name, "utf8")) ?? [];
    const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } };
    const params = { uri: pathToFileURL(name).href, diagnostics: message ? [{ message, range, severity: 1 }] : [] };
    say({ method: "textDocument/publishDiagnostics", params });
  }
};
let input = "";
process.stdin.on("data", (data) => {
  input += data;
  for (let found; (found = /^Content-Length: (\\d+)\\r\\n\\r\\n/.exec(input)); ) {
    const end = found[0].length + Number(found[1]);
    if (input.length < end) return;
    const { id, method, params } = JSON.parse(input.slice(found[0].length, end));
    input = input.slice(end);
    if (method === "exit") process.exit();
    if (method === "initialized") {
      appendFileSync(process.env.HEARD, "start ");
      say({ id: "watch", method: "client/registerCapability", params: { registrations: [WATCHERS] } });
    }
    for (const { uri } of params?.changes ?? [])
      if (!uri.includes("/target")) appendFileSync(process.env.HEARD, uri.split("/").at(-1) + " ");
    if (method === "textDocument/didClose")
      appendFileSync(process.env.HEARD, "read:" + params.textDocument.uri.split("/").at(-1) + " ");
    if (method === "textDocument/didSave") build();
    // As some do, it reads the project only while it looks for what is wrong.
    if (method === "textDocument/diagnostic") ANSWERS["textDocument/rename"] = { changes: filesHere() };
    if (id !== undefined) say({ id, result: ANSWERS[method] ?? null });
  }
});
`;

test("a checker for Python hears of modules that its settings leave out, and a new one reads new settings", async () => {
  const [project, tools, heardFile] = ["narrow", "narrow-tools", "narrow-heard"].map((name) =>
    path.join(folders.base, name),
  ) as [string, string, string];
  for (const folder of [project, tools]) mkdirSync(folder);
  writeFileSync(path.join(tools, "pyright-langserver"), BUILDING_SERVER, { mode: 0o755 });
  vi.stubEnv("PATH", `${tools}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HEARD", heardFile);
  const servers = new LanguageServers(made());
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await servers.stopAll();
  });
  const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
  write("pyproject.toml", '[tool.pyright]\nstrict = []\ninclude = ["app"]\n');
  const installed = path.join(project, ".venv/lib/python3.13/site-packages/lamp-1.0.dist-info");
  mkdirSync(path.dirname(installed), { recursive: true });
  write(".venv/pyvenv.cfg", "");
  const place = { file: path.join(project, "main.py"), text: "", line: 0, character: 0 };
  await servers.get("python", project)?.hover(place);
  const heard = () => readFileSync(heardFile, "utf8");
  write("lamp.py", "");
  await expect.poll(heard).toBe("start lamp.py main.py pyproject.toml ");
  write("lamp.py", "lit = True");
  await expect.poll(heard).toBe("start lamp.py main.py pyproject.toml lamp.py read:lamp.py ");
  const isReadAnew = async () => {
    const before = heard().length;
    const hasStarted = async () => {
      await servers.get("python", project)?.hover(place);
      return heard().slice(before);
    };
    await expect.poll(hasStarted).toContain("start ");
  };
  write("pyrightconfig.json", "{}");
  await isReadAnew();
  mkdirSync(installed);
  await isReadAnew();
  rmSync(installed, { recursive: true });
  await isReadAnew();
  // There it looks for modules, unless the folder is one itself.
  mkdirSync(path.join(project, "src"));
  await isReadAnew();
  write("src/__init__.py", "");
  await isReadAnew();
  renameSync(path.join(project, ".venv"), path.join(project, "old"));
  await isReadAnew();
});

test("what a server has found in an earlier text is no answer for the present one", async () => {
  const [project, tools] = ["behind", "behind-tools"].map((name) => path.join(folders.base, name)) as [
    string,
    string,
  ];
  for (const folder of [project, tools]) mkdirSync(folder);
  // It can't be asked, and tells only once what it finds.
  const silent = BUILDING_SERVER.replace("diagnosticProvider: {}", "").replace("/didSave", "/didOpen");
  writeFileSync(path.join(tools, "rust-analyzer"), silent, { mode: 0o755 });
  vi.stubEnv("PATH", `${tools}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HEARD", path.join(folders.base, "behind-heard"));
  const servers = new LanguageServers(made());
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await servers.stopAll();
  });
  const file = path.join(project, "main.rs");
  const place = { file, text: "wrong", line: 0, character: 0 };
  writeFileSync(file, place.text);
  const server = servers.get("rust", project, true);
  expect(await server?.diagnostics(place)).toMatchObject([{ message: "wrong" }]);
  await expect(server?.diagnostics({ ...place, text: "right" })).rejects.toThrow("earlier text");
});

test("a rename waits until a server that has just started knows the project", async () => {
  const [project, tools] = ["woken", "woken-tools"].map((name) => path.join(folders.base, name)) as [
    string,
    string,
  ];
  for (const folder of [project, tools]) mkdirSync(folder);
  writeFileSync(path.join(tools, "pyright-langserver"), BUILDING_SERVER, { mode: 0o755 });
  vi.stubEnv("PATH", `${tools}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HEARD", path.join(folders.base, "woken-heard"));
  const servers = new LanguageServers(made());
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await servers.stopAll();
  });
  for (const name of ["lamp.py", "coast.py"]) writeFileSync(path.join(project, name), "");
  const place = { file: path.join(project, "lamp.py"), text: "", line: 0, character: 0 };
  const edit = await servers.get("python", project)?.rename(place, "lantern");
  expect(Object.keys(edit?.changes ?? {}).map((uri) => path.basename(uri))).toEqual(["coast.py", "lamp.py"]);
});

test("names of modules that nobody has opened are offered, also after others have changed them", async () => {
  const [project, tools] = ["unopened", "unopened-tools"].map((name) => path.join(folders.base, name)) as [
    string,
    string,
  ];
  for (const folder of [project, tools]) mkdirSync(folder);
  // As the real one, it reads all modules when it looks for a name, and forgets those that have changed.
  const reading = BUILDING_SERVER.replace(
    "if (id !== undefined)",
    `if (method === "workspace/symbol") ANSWERS["textDocument/completion"] = [{ label: "lantern" }];
    if (method === "workspace/didChangeWatchedFiles") ANSWERS["textDocument/completion"] = [];
    if (id !== undefined)`,
  );
  writeFileSync(path.join(tools, "pyright-langserver"), reading, { mode: 0o755 });
  vi.stubEnv("PATH", `${tools}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HEARD", path.join(folders.base, "unopened-heard"));
  const servers = new LanguageServers(made());
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await servers.stopAll();
  });
  const place = { file: path.join(project, "main.py"), text: "lan", line: 0, character: 3 };
  const offered = async () => {
    const offers = await servers.get("python", project)?.offers(place);
    return offers?.items.map(({ label }) => label);
  };
  const ask = () => servers.get("python", project)?.diagnostics(place);
  await ask();
  await expect.poll(offered).toEqual(["lantern"]);
  writeFileSync(path.join(project, "lamp.py"), "lantern = 1\n");
  await expect.poll(offered).toEqual([]);
  await ask();
  await expect.poll(offered).toEqual(["lantern"]);
});

test("what a server finds by building the project counts beside its answers, whoever has changed the files", async () => {
  const [project, tools] = ["crate", "crate-tools"].map((name) => path.join(folders.base, name)) as [
    string,
    string,
  ];
  for (const folder of [project, tools]) mkdirSync(folder);
  writeFileSync(path.join(tools, "rust-analyzer"), BUILDING_SERVER, { mode: 0o755 });
  vi.stubEnv("PATH", `${tools}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HEARD", path.join(folders.base, "crate-heard"));
  const servers = new LanguageServers(made());
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await servers.stopAll();
  });
  const heard = vi.fn();
  servers.onNews(project, heard);
  const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
  const errors = async (name: string) => {
    const file = path.join(project, name);
    const place = { file, text: readFileSync(file, "utf8"), line: 0, character: 0 };
    return (await servers.get("rust", project, true)?.diagnostics(place))?.map(({ message }) => message);
  };
  git(project, "init", "-q");
  write(".gitignore", "target\n");
  write("main.rs", "");
  write("lamp.rs", "");
  expect(await errors("main.rs")).toEqual([]);
  write("main.rs", "wrong");
  write("lamp.rs", "wrong");
  await expect.poll(() => errors("main.rs")).toEqual(["wrong"]);
  expect(heard).toHaveBeenCalled();
  // Nobody has opened it until now.
  expect(await errors("lamp.rs")).toEqual(["wrong"]);
  // What is typed above moves it.
  const typed = { file: path.join(project, "lamp.rs"), text: "// Lit\n\nwrong", line: 0, character: 0 };
  const moved = await servers.get("rust", project, true)?.diagnostics(typed);
  expect(moved?.map(({ range }) => range.start.line)).toEqual([2]);
  write("main.rs", "");
  await expect.poll(() => errors("main.rs")).toEqual([]);
  // Nothing else is found while it can't read the project.
  write("Cargo.toml", "wrong");
  write("main.rs", " ");
  await expect.poll(() => errors("main.rs")).toEqual(["Cargo.toml: wrong"]);
  write("Cargo.toml", "");
  write("no-workspace", "");
  write("main.rs", "");
  await expect.poll(() => errors("main.rs")).toEqual(["No workspace"]);
});

test("packages that are installed later count, as do folders that come with others in them", async () => {
  const project = path.join(folders.base, "fresh");
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
    writeFileSync(path.join(project, name), text);
  };
  const lines = [
    'import { kit } from "lampkit";',
    'import { a } from "./new/deep/a";',
    "export default kit + a;",
  ];
  const text = lines.join("\n");
  write("tsconfig.json", '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }');
  write("user.ts", text);
  const servers = new LanguageServers(made());
  const heard = vi.fn();
  servers.onNews(project, heard);
  const place = { file: path.join(project, "user.ts"), text, line: 0, character: 0 };
  const codes = async () =>
    (await servers.get("typescript", project)?.diagnostics(place))?.map(({ code }) => code);
  const soon = () => expect.poll(codes);
  try {
    expect(await codes()).toEqual([2307, 2307]);
    write("node_modules/lampkit/index.d.ts", "export declare const kit: number;");
    await soon().toEqual([2307]);
    expect(heard).toHaveBeenCalled();
    write("new/deep/a.ts", "export const a = 1;");
    await soon().toEqual([]);
    write("new/deep/a.ts", "export const b = 1;");
    await soon().toEqual([2305]);
    rmSync(path.join(project, "node_modules"), { recursive: true });
    await soon().toEqual([2307, 2305]);
    write("node_modules/lampkit/index.d.ts", "export declare const kit: number;");
    await soon().toEqual([2305]);
  } finally {
    await servers.stopAll();
  }
});

test("a package counts also when somebody has looked for it while it was being installed", async () => {
  const project = path.join(folders.base, "installing");
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
    writeFileSync(path.join(project, name), text);
  };
  const text =
    'import { kit } from "lampkit";\nimport { oil } from "@lamps/oil";\nexport default kit + oil;\n';
  write("tsconfig.json", '{ "files": [], "references": [{ "path": "./app.json" }] }');
  write(
    "app.json",
    '{ "include": ["user.ts"], "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }',
  );
  write("user.ts", text);
  write("node_modules/@lamps/oil/index.d.ts", "export declare const oil: number;");
  // The window's own, which is there first.
  onTestFinished(await watchFolder(project, () => {}));
  const servers = new LanguageServers(made());
  const place = { file: path.join(project, "user.ts"), text, line: 0, character: 0 };
  const codes = async () =>
    (await servers.get("typescript", project)?.diagnostics(place))?.map(({ code }) => code);
  const soon = () => expect.poll(codes);
  const install = () => {
    write("node_modules/lampkit/index.d.ts", "export declare const kit: number;");
    write("node_modules/.package-lock.json", "{}");
  };
  try {
    expect(await codes()).toEqual([2307]);
    mkdirSync(path.join(project, "node_modules/lampkit"));
    await delay(600);
    expect(await codes()).toEqual([2307]);
    write("node_modules/lampkit/index.d.ts", "export declare const kit: number;");
    await soon().toEqual([]);
    rmSync(path.join(project, "node_modules"), { recursive: true });
    await soon().toEqual([2307, 2307]);
    mkdirSync(path.join(project, "node_modules/lampkit"), { recursive: true });
    write("node_modules/@lamps/oil/index.d.ts", "export declare const oil: number;");
    await soon().toEqual([2307]);
    install();
    await soon().toEqual([]);
  } finally {
    await servers.stopAll();
  }
});

function projectWithCompiler(name: string): string {
  const project = path.join(folders.base, name);
  mkdirSync(path.join(project, "node_modules"), { recursive: true });
  symlinkSync(
    path.dirname(createRequire(import.meta.url).resolve("@tsd/typescript/typescript/package.json")),
    path.join(project, "node_modules/typescript"),
  );
  return project;
}

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler goes by settings that a package brings", async ({ isTrusted }) => {
  const project = projectWithCompiler(`settings-${isTrusted}`);
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
    writeFileSync(path.join(project, name), text);
  };
  const install = (compilerOptions: object) => {
    write("node_modules/@lamps/settings/package.json", '{ "name": "@lamps/settings", "version": "1.0.0" }');
    write("node_modules/@lamps/settings/base.json", JSON.stringify({ compilerOptions }));
    write("node_modules/@lamps/settings/lamps.json", '{ "extends": "./base.json" }');
    write("node_modules/.package-lock.json", JSON.stringify(compilerOptions));
  };
  const text = "export const lamp = (power) => power;\n";
  write(
    "tsconfig.json",
    '{ "extends": "@lamps/settings/lamps.json", "compilerOptions": { "strict": false } }',
  );
  write("lamp.ts", text);
  const servers = new LanguageServers(made());
  const place = { file: path.join(project, "lamp.ts"), text, line: 0, character: 0 };
  const server = () => servers.get("typescript", project, isTrusted);
  // While the package is missing, that is an error as well.
  const isStrict = async () =>
    (await server()?.diagnostics(place))?.some(({ severity, code }) => severity === 1 && code === 7006);
  const soon = () => expect.poll(isStrict);
  try {
    expect(await isStrict()).toBe(false);
    install({ noImplicitAny: true });
    await soon().toBe(true);
    install({ noImplicitAny: false });
    await soon().toBe(false);
    install({ noImplicitAny: true });
    await soon().toBe(true);
    rmSync(path.join(project, "node_modules/@lamps"), { recursive: true });
    await soon().toBe(false);
  } finally {
    await servers.stopAll();
  }
});

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler hears of what lies beside the folder in its repository", async ({ isTrusted }) => {
  const project = projectWithCompiler(`repository-${isTrusted}/shop`);
  const above = path.dirname(project);
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(above, name)), { recursive: true });
    writeFileSync(path.join(above, name), text);
  };
  mkdirSync(path.join(above, ".git"));
  const text =
    'import { a } from "../lib/a";\nimport { kit } from "kit";\nexport const n: number = a + kit;\n';
  write("base.json", '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }');
  write("shop/tsconfig.json", '{ "extends": "../base.json" }');
  write("shop/main.ts", text);
  write("lib/a.ts", "export const a = 1;");
  write("node_modules/kit/index.d.ts", "export declare const kit: number;");
  const servers = new LanguageServers(made());
  const place = { file: path.join(project, "main.ts"), text, line: 0, character: 0 };
  const codes = async () =>
    (await servers.get("typescript", project, isTrusted)?.diagnostics(place))?.map(({ code }) => code);
  const soon = () => expect.poll(codes);
  try {
    expect(await codes()).toEqual([]);
    // The server names these places only after its first answer.
    const change = () => write("lib/a.ts", 'export const a = "1";');
    await expect.poll(() => codes().finally(change)).toEqual([2322]);
    rmSync(path.join(above, "node_modules/kit"), { recursive: true });
    await soon().toEqual([2307, 2322]);
    write("node_modules/kit/index.d.ts", "export declare const kit: number;");
    await soon().toEqual([2322]);
  } finally {
    await servers.stopAll();
  }
});

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler hears of files that it has read elsewhere", async ({ isTrusted }) => {
  const project = projectWithCompiler(`neighbours-${isTrusted}/shop`);
  const above = path.dirname(project);
  const lib = path.join(above, "lib");
  const write = (name: string, type: string) => {
    mkdirSync(path.dirname(path.join(above, name)), { recursive: true });
    writeFileSync(path.join(above, name), `export declare const a: ${type};\n`);
  };
  for (const folder of [project, lib]) mkdirSync(path.join(folder, ".git"), { recursive: true });
  const text = [
    'import { a } from "../lib/src/a";',
    'import { a as b } from "./linked/b";',
    'import { a as c } from "./c";',
    "export const all: [number, number, number] = [a, b, c];",
  ].join("\n");
  const compilerOptions = { module: "esnext", moduleResolution: "bundler" };
  writeFileSync(path.join(project, "tsconfig.json"), JSON.stringify({ compilerOptions }));
  writeFileSync(path.join(project, "main.ts"), text);
  for (const name of ["lib/src/a.ts", "one/b.ts", "two/b.ts", "one/c.ts"]) write(name, "number");
  symlinkSync(path.join(above, "one"), path.join(project, "linked"));
  symlinkSync(path.join(above, "one/c.ts"), path.join(project, "c.ts"));
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const place = { file: path.join(project, "main.ts"), text, line: 0, character: 0 };
  const wrong = async () =>
    (await servers.get("typescript", project, isTrusted)?.diagnostics(place))?.map(
      ({ code, range }) =>
        `${code} ${text.split("\n")[range.start.line]?.slice(range.start.character, range.end.character)}`,
    );
  const soon = () => expect.poll(wrong);
  expect(await wrong()).toEqual([]);
  for (const [name, user] of [
    ["lib/src/a.ts", "a"],
    ["one/b.ts", "b"],
    ["one/c.ts", "c"],
  ] as const) {
    write(name, "string");
    await soon().toEqual([`2322 ${user}`]);
    write(name, "number");
    await soon().toEqual([]);
  }
  rmSync(lib, { recursive: true });
  await soon().toEqual(['2307 "../lib/src/a"']);
  write("lib/src/a.ts", "string");
  await soon().toEqual(["2322 a"]);
  write("lib/src/a.ts", "number");
  write("two/b.ts", "string");
  rmSync(path.join(project, "linked"));
  symlinkSync(path.join(above, "two"), path.join(project, "linked"));
  await soon().toEqual(["2322 b"]);
  write("two/b.ts", "number");
  await soon().toEqual([]);
});

test("what is wrong in a project's settings is said in its texts, unless another compiler counts", async () => {
  const project = path.join(folders.base, "settings");
  mkdirSync(project);
  const settings = path.join(project, "tsconfig.json");
  writeFileSync(settings, '{ "compilerOptions": { "strct": true } }');
  const text = "export const a = 1;\n";
  writeFileSync(path.join(project, "main.ts"), text);
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const place = { file: path.join(project, "main.ts"), text, line: 0, character: 0 };
  const messages = async () =>
    (await servers.get("typescript", project)?.diagnostics(place))?.map(({ message }) => message);
  const unknownOption = [expect.stringMatching(/^tsconfig\.json: .*strct/)];
  await expect.poll(messages).toEqual(unknownOption);
  writeFileSync(settings, '{ "compilerOptions": { "strict": true } }');
  await expect.poll(messages).toEqual([]);
  writeFileSync(settings, '{ "compilerOptions": { "strct": true } }');
  await expect.poll(messages).toEqual(unknownOption);
  writeFileSync(path.join(project, "package.json"), '{ "devDependencies": { "typescript": "5" } }');
  await expect.poll(messages).toEqual([]);
});

test("a checker for Python hears of modules behind links, though it names none", async () => {
  const project = path.join(folders.base, "behind-links");
  const shared = path.join(folders.base, "shared-modules");
  for (const folder of [project, shared]) mkdirSync(folder);
  writeFileSync(path.join(shared, "lamp.py"), "");
  symlinkSync(shared, path.join(project, "lib"));
  const heard = new Set<string>();
  const watched = watchFiles(project, (changes) => {
    for (const { uri } of changes) heard.add(uri);
  });
  onTestFinished(() => watched.stop());
  watched.addRead(await modulesIn(project));
  writeFileSync(path.join(shared, "lamp.py"), "price = 1\n");
  await expect.poll(() => heard.has(pathToFileURL(path.join(project, "lib/lamp.py")).href)).toBe(true);
});

test("a server that names a library from another repository hears of all that changes in it", async () => {
  const [project, library, language] = ["importing", "installed-in-place", "language"].map((name) =>
    path.join(folders.base, name),
  ) as [string, string, string];
  const modules = [library, language].map((folder) => path.join(folder, "lamps/oil.py"));
  mkdirSync(project);
  mkdirSync(path.join(language, "site-packages"), { recursive: true });
  for (const file of modules) {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, "price = 1\n");
  }
  for (const folder of [library, language]) git(folder, "init", "-q");
  const heard = new Set<string>();
  const watched = watchFiles(project, (changes) => {
    for (const { uri } of changes) heard.add(uri);
  });
  onTestFinished(() => watched.stop());
  watched.add([library, language].map((folder) => ({ baseUri: pathToFileURL(folder).href, pattern: "**" })));
  let price = 1;
  const change = () => {
    price += 1;
    for (const file of modules) writeFileSync(file, `price = ${price}\n`);
    return [...heard];
  };
  await expect.poll(change).toEqual([pathToFileURL(modules[0] ?? "").href]);
});

test("a server hears of each file that has gone with its folder", async () => {
  const project = path.join(folders.base, "moving");
  const files = ["lib/cart.ts", "lib/deep/price.ts"].map((name) => path.join(project, name));
  for (const file of files) {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, "");
  }
  const heard = new Map<string, number>();
  const watched = watchFiles(project, (changes) => {
    for (const { uri, type } of changes) heard.set(uri, type);
  });
  onTestFinished(() => watched.stop());
  let count = 0;
  await vi.waitFor(() => {
    writeFileSync(path.join(project, `new-${++count}`), "");
    expect(heard.size).toBeGreaterThan(1);
  });
  renameSync(path.join(project, "lib"), path.join(project, "shared"));
  const gone = () => files.map((file) => heard.get(pathToFileURL(file).href));
  await expect.poll(gone).toEqual([3, 3]);
});

test.each([
  { compiler: "the project's", isTrusted: true, store: "node_modules" },
  {
    compiler: "the application's",
    isTrusted: false,
    store: "node_modules/.pnpm/@prisma+client@6.1.0/node_modules",
  },
])(
  "$compiler compiler hears of what is built, generated and patched in packages",
  async ({ isTrusted, store }) => {
    const project = projectWithCompiler(`generating-${isTrusted}`);
    const library = path.join(folders.base, `library-${isTrusted}`);
    const write = (name: string, text: string) => {
      mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
      writeFileSync(path.join(project, name), text);
    };
    const generate = (type: string) =>
      write(`${store}/.prisma/client/index.d.ts`, `export declare const user: ${type};`);
    const build = () => {
      mkdirSync(path.join(library, "dist"));
      writeFileSync(path.join(library, "dist/index.d.ts"), "export declare const lamp: number;");
    };
    const text =
      'import { lamp } from "library";\nimport { user } from "@prisma/client";\nexport const all: [number, number] = [lamp, user];\n';
    write("tsconfig.json", '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }');
    write("main.ts", text);
    mkdirSync(library);
    writeFileSync(path.join(library, "package.json"), '{ "name": "library", "types": "dist/index.d.ts" }');
    symlinkSync(library, path.join(project, "node_modules/library"));
    write(`${store}/@prisma/client/index.d.ts`, 'export * from ".prisma/client";');
    if (store !== "node_modules")
      symlinkSync(path.join(project, store, "@prisma"), path.join(project, "node_modules/@prisma"));
    generate("string");
    const servers = new LanguageServers(made());
    onTestFinished(() => servers.stopAll());
    const place = { file: path.join(project, "main.ts"), text, line: 0, character: 0 };
    const codes = async () =>
      (await servers.get("typescript", project, isTrusted)?.diagnostics(place))?.map(({ code }) => code);
    const soon = () => expect.poll(codes);

    expect(await codes()).toEqual([2307, 2322]);
    build();
    await soon().toEqual([2322]);
    generate("number");
    await soon().toEqual([]);
    rmSync(path.join(library, "dist"), { recursive: true });
    await soon().toEqual([2307]);
    build();
    await soon().toEqual([]);
    // As those do who patch a package, in place or with a new file.
    const patched = `${store}/@prisma/client/index.d.ts`;
    write(patched, "export declare const user: string;");
    await soon().toEqual([2322]);
    write("patch", "export declare const user: number;");
    renameSync(path.join(project, "patch"), path.join(project, patched));
    await soon().toEqual([]);
    rmSync(path.join(project, store, "@prisma/client"), { recursive: true });
    await soon().toEqual([2307]);
    write(patched, "export declare const user: string;");
    await soon().toEqual([2322]);
    write(patched, "export declare const user: number;");
    await soon().toEqual([]);
  },
);

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])(
  "$compiler compiler goes by the version of a package that its link leads to now",
  async ({ isTrusted }) => {
    const project = projectWithCompiler(`versions-${isTrusted}`);
    const link = path.join(project, "node_modules/kit");
    const text = 'import { kit } from "kit";\nexport const size: number = kit;\n';
    const write = (name: string, content: string) => {
      mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
      writeFileSync(path.join(project, name), content);
    };
    const fill = (folder: string, type: string) => {
      write(`${folder}/package.json`, '{ "name": "kit", "types": "index.d.ts" }');
      write(`${folder}/index.d.ts`, `export declare const kit: ${type};`);
    };
    const storeOf = (version: number) => `node_modules/.pnpm/kit@${version}/node_modules/kit`;
    const choose = (version: number) => {
      rmSync(link, { recursive: true, force: true });
      symlinkSync(path.join(project, storeOf(version)), link);
    };
    write("tsconfig.json", '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }');
    write("main.ts", text);
    fill(storeOf(1), "number");
    fill(storeOf(2), "string");
    choose(1);
    const servers = new LanguageServers(made());
    onTestFinished(() => servers.stopAll());
    const place = { file: path.join(project, "main.ts"), text, line: 0, character: 0 };
    const codes = async () =>
      (await servers.get("typescript", project, isTrusted)?.diagnostics(place))?.map(({ code }) => code);

    expect(await codes()).toEqual([]);
    choose(2);
    await expect.poll(codes).toEqual([2322]);
    choose(1);
    await expect.poll(codes).toEqual([]);
    rmSync(link);
    fill("node_modules/kit", "string");
    await expect.poll(codes).toEqual([2322]);
    choose(1);
    await expect.poll(codes).toEqual([]);
  },
);

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])(
  "$compiler compiler renames also in tests and packages that its project leaves out",
  async ({ isTrusted }) => {
    const project = projectWithCompiler(`left-out-${isTrusted}`);
    const write = (name: string, text: string) => {
      mkdirSync(path.dirname(path.join(project, name)), { recursive: true });
      writeFileSync(path.join(project, name), text);
    };
    const text = [
      "export const area = (side: number) => { const square = side * side; return square; };",
      "export class Room { constructor(public wide: number, seed: number) { this.wide = seed; } }",
    ].join("\n");
    const settings = '{ "compilerOptions": { "module": "esnext" }, "include": ["src"] }';
    const words =
      "const [side, square, seed] = [1, 2, 3];\nexport default new Room(area(side), square + seed).wide;\n";
    const user = (from: string) => `import { area, Room } from "${from}";\n${words}`;
    git(project, "init", "-q");
    write(".gitignore", "made/\n");
    write("tsconfig.json", settings);
    write("src/area.ts", text);
    write("tests/area.test.ts", user("../src/area"));
    write("made/area.js", user("../src/area"));
    write("shop/tsconfig.json", settings);
    for (const name of ["one", "two"]) write(`shop/src/${name}.ts`, user("../../src/area"));
    const servers = new LanguageServers(made());
    const rename = async (name: string) => {
      const start = text.indexOf(name);
      const [line, character] = [
        text.slice(0, start).split("\n").length - 1,
        start - text.lastIndexOf("\n", start) - 1,
      ];
      const place = { file: path.join(project, "src/area.ts"), text, line, character };
      return servers.get("typescript", project, isTrusted)?.rename(place, "fresh");
    };
    onTestFinished(() => servers.stopAll());

    const edit = await rename("area");
    const uris = [
      ...Object.keys(edit?.changes ?? {}),
      ...(edit?.documentChanges ?? []).map((change) => "textDocument" in change && change.textDocument.uri),
    ];
    const users = ["shop/src/one.ts", "shop/src/two.ts", "src/area.ts", "tests/area.test.ts"];
    expect(uris.sort()).toEqual(users.map((name) => pathToFileURL(path.join(project, name)).href));
    expect(edit?.isPartial).toBe(false);

    // Where that takes too long, it says so, unless no other file can use the name.
    let now = 0;
    vi.spyOn(Date, "now").mockImplementation(() => (now += 60_000));
    onTestFinished(() => void vi.restoreAllMocks());
    const names = ["area", "side", "square", "wide", "seed"];
    const partial: string[] = [];
    for (const name of names) if ((await rename(name))?.isPartial) partial.push(name);
    expect(partial).toEqual(["area", "wide"]);
  },
);

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler renames no member whose value a name has", async ({ isTrusted }) => {
  const project = projectWithCompiler(`members-${isTrusted}`);
  const texts = {
    money:
      "export interface Money { amount: number }\nexport const money = (amount: number): Money => ({ amount });\n",
    cart: [
      'import { money } from "../money/money.mjs";',
      "export const { amount } = money(1);",
      "export const twice = () => { const { amount } = money(2); return { amount }; };",
      "function put() {}",
      "export const acts = { put };",
    ].join("\n"),
    shop: [
      'import { amount } from "../cart/cart.mjs";',
      'import { type Money, money } from "../money/money.mjs";',
      "export const all: Money = { amount };",
      "export const one = money(1).amount;",
    ].join("\n"),
  };
  const settings = { compilerOptions: { composite: true, module: "nodenext", strict: true } };
  const fileOf = (name: string) => path.join(project, name, `${name}.mts`);
  let last: { path: string }[] = [];
  for (const [name, text] of Object.entries(texts)) {
    mkdirSync(path.join(project, name));
    writeFileSync(
      path.join(project, name, "tsconfig.json"),
      JSON.stringify({ ...settings, references: last }),
    );
    writeFileSync(fileOf(name), text);
    last = [...last, { path: `../${name}` }];
  }
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const server = () => servers.get("typescript", project, isTrusted);
  await server()?.diagnostics({ file: fileOf("money"), text: texts.money, line: 0, character: 0 });
  const rename = async (line: number, character: number) => {
    const edit = await server()?.rename({ file: fileOf("cart"), text: texts.cart, line, character }, "cash");
    return Object.entries(edit?.changes ?? {})
      .map(([uri, edits]) => [path.basename(uri), edits.map(({ newText }) => newText)])
      .sort();
  };
  expect(await rename(1, 15)).toEqual([
    ["cart.mts", ["amount: cash"]],
    ["shop.mts", ["cash", "amount: cash"]],
  ]);
  for (const character of [40, 70])
    expect(await rename(2, character)).toEqual([["cart.mts", ["amount: cash", "amount: cash"]]]);
  expect(await rename(4, 23)).toEqual([["cart.mts", ["cash", "put: cash"]]]);
});

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler renames the same wherever one asks, through all imports", async ({ isTrusted }) => {
  const project = projectWithCompiler(`imports-${isTrusted}`);
  const texts: Record<string, string> = {
    area: "export const area = (side: number) => side * side;\n",
    barrel: 'export { area } from "./area";\n',
    star: 'export * from "./barrel";\n',
    own: 'import { area } from "./star";\nexport { area };\nexport const all = { area };\n',
    user: 'import { area } from "./own";\nexport const one = area(1);\n',
    other: 'import { area as floor } from "./star";\nexport const two = floor(2);\n',
  };
  const fileOf = (name: string) => path.join(project, `${name}.ts`);
  for (const [name, text] of Object.entries(texts)) writeFileSync(fileOf(name), text);
  mkdirSync(path.join(project, "node_modules/sun"), { recursive: true });
  writeFileSync(
    path.join(project, "node_modules/sun/index.d.ts"),
    "export declare const shine: () => void;\n",
  );
  writeFileSync(path.join(project, "node_modules/sun/index.js"), "exports.shine = () => {};\n");
  writeFileSync(fileOf("day"), 'import { shine } from "sun";\nshine();\n');
  writeFileSync(path.join(project, "tsconfig.json"), '{ "compilerOptions": { "module": "commonjs" } }');
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const rename = async (name: string, word: string, isLast = false) => {
    const text = readFileSync(fileOf(name), "utf8");
    const start = isLast ? text.lastIndexOf(word) : text.indexOf(word);
    const rows = text.slice(0, start).split("\n");
    const place = { file: fileOf(name), text, line: rows.length - 1, character: rows.at(-1)?.length ?? 0 };
    const edit = await servers.get("typescript", project, isTrusted)?.rename(place, "fresh");
    return Object.fromEntries(
      Object.entries(edit?.changes ?? {}).map(([uri, edits]) => [
        path.basename(uri, ".ts"),
        edits.map(({ newText }) => newText).sort(),
      ]),
    );
  };
  const everywhere = {
    area: ["fresh"],
    barrel: ["fresh"],
    own: ["area: fresh", "fresh", "fresh"],
    user: ["fresh", "fresh"],
    other: ["fresh"],
  };
  for (const name of ["area", "barrel", "own", "user", "other"])
    expect([name, await rename(name, "area")]).toEqual([name, everywhere]);
  expect(await rename("user", "area", true)).toEqual(everywhere);
  expect(await rename("other", "floor")).toEqual({ other: ["fresh", "fresh"] });
  // What a package hands on keeps its name there.
  expect(await rename("day", "shine", true)).toEqual({ day: ["fresh", "shine as fresh"] });
});

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler gives no name that is taken, or has a meaning of its own", async ({ isTrusted }) => {
  const project = projectWithCompiler(`reserved-${isTrusted}`);
  const text = "export const lamp = { off: 1 };\nexport const lit = lamp.off;\n";
  const file = path.join(project, "lamp.ts");
  writeFileSync(file, text);
  writeFileSync(path.join(project, "tsconfig.json"), "{}");
  // In another file, which nobody has opened, a name means something else.
  const user = { file: path.join(project, "user.ts"), line: 0, character: 0 };
  const using = 'import { lamp } from "./lamp";\nconst oil = 2;\nexport default lamp.off + oil;\n';
  writeFileSync(user.file, using);
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const rename = async (name: string, newName: string) => {
    const place = { file, text, line: 0, character: text.indexOf(name) };
    return (await servers.get("typescript", project, isTrusted)?.rename(place, newName))?.isTaken ?? false;
  };
  expect([await rename("lamp", "class"), await rename("lamp", "await")]).toEqual([true, true]);
  expect([await rename("lamp", "type"), await rename("off", "delete")]).toEqual([false, false]);
  expect([await rename("lamp", "oil"), await rename("lamp", "lantern")]).toEqual([true, false]);
  const found = await servers.get("typescript", project, isTrusted)?.diagnostics({ ...user, text: using });
  expect(found).toEqual([]);
});

test("a name that a script hands on by exports is renamed in its users, or the user hears of them", async () => {
  const project = path.join(folders.root, "handed-on");
  mkdirSync(project);
  const texts = {
    "area.js": "exports.area = (side) => side * side;\nexports.alone = 1;\n",
    "room.js": "const wide = () => 3;\nmodule.exports = { wide };\n",
    "use.js":
      'const { area } = require("./area");\nconst room = require("./room");\narea(room.wide(), require("./area").area);\n',
    "high.js": "const sizes = { high: 2 };\nexport const { high } = sizes;\n",
    "stairs.js": 'import * as all from "./high.js";\nexport default all.high;\n',
  };
  for (const [name, text] of Object.entries(texts)) writeFileSync(path.join(project, name), text);
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const rename = async (name: keyof typeof texts, line: number, character: number) => {
    const place = { file: path.join(project, name), text: texts[name], line, character };
    return servers.get("typescript", project)?.rename(place, "fresh");
  };
  const left = [pathToFileURL(path.join(project, "use.js")).href];
  expect(await rename("area.js", 0, 9)).toMatchObject({ isPartial: true, left });
  expect(await rename("area.js", 1, 9)).toMatchObject({ isPartial: false, left: [] });
  expect(await rename("use.js", 2, 11)).toBeNull();
  expect(await rename("use.js", 2, 37)).toBeNull();
  expect(JSON.stringify(await rename("stairs.js", 1, 20))).toContain("high: fresh");
});

test("a server that hangs is told from one that works, and another one answers in its place", async () => {
  const project = path.join(folders.root, "hanging");
  mkdirSync(project);
  writeFileSync(path.join(project, "lamp.ts"), "");
  const text = "export const lamp: string = 1;\n";
  const place = { lang: "typescript", root: project, path: "lamp.ts", text, line: 0, character: 13 };
  const look = () => client.json("/v1/lsp/diagnostics", place);
  const isWrong = [{ message: expect.stringContaining("not assignable") }];
  const signal = (name: string) => {
    const servers = spawnSync("pgrep", ["-P", `${process.pid}`, "-f", "--", "--lsp"], { encoding: "utf8" });
    for (const id of servers.stdout.trim().split("\n")) {
      if (realpathSync(`/proc/${id}/cwd`) === realpathSync(project)) process.kill(Number(id), name);
    }
  };
  const begun = look();
  await vi.waitFor(() => signal("SIGKILL"));
  expect(await begun).toMatchObject(isWrong);
  signal("SIGKILL");
  expect(await look()).toMatchObject(isWrong);

  signal("SIGSTOP");
  const renaming = client.send("/v1/lsp/rename", { ...place, new_name: "bulb" });
  await expect(look()).rejects.toThrow("504");
  expect((await renaming).status).toBe(504);
  const waiting = look();
  await client.json("/v1/lsp/replace", place);
  expect(await waiting).toMatchObject(isWrong);
}, 30_000);

test("a program may take any time as long as it works", async () => {
  const programs = ["for (;;);", "setInterval(() => {}, 1000)"].map((code) =>
    spawn(process.execPath, ["-e", code], { stdio: "ignore" }),
  );
  onTestFinished(() => {
    for (const program of programs) program.kill("SIGKILL");
  });
  const outcomes = programs.map(({ pid = 0 }) =>
    unlessSilent(pid, delay(9000, "answer"), 4000).catch((error: unknown) => error),
  );
  expect(await Promise.all(outcomes)).toEqual(["answer", expect.any(SilentError)]);
}, 30_000);

test("the project's compiler knows its own libraries after they were installed anew", async () => {
  const project = projectWithCompiler("reinstalled");
  const [packages, compiler] = ["node_modules", "node_modules/typescript"].map((name) =>
    path.join(project, name),
  ) as [string, string];
  const source = realpathSync(compiler);
  const install = () => cpSync(source, compiler, { recursive: true });
  rmSync(packages, { recursive: true });
  install();
  const text = "export const lamps = new Map<string, number>();\nexport const lit: string = 1;\n";
  writeFileSync(path.join(project, "tsconfig.json"), '{ "compilerOptions": { "target": "es2022" } }');
  writeFileSync(path.join(project, "lamp.ts"), text);
  const servers = new LanguageServers(made());
  const place = { file: path.join(project, "lamp.ts"), text, line: 0, character: 0 };
  const current = () => servers.get("typescript", project, true);
  const codes = async (server = current()) => (await server?.diagnostics(place))?.map(({ code }) => code);
  try {
    const first = current();
    expect(await codes(first)).toEqual([2322]);
    rmSync(packages, { recursive: true });
    await expect.poll(() => codes(first)).not.toEqual([2322]);
    expect(await codes()).toEqual([2322]);
    install();
    expect(await codes()).toEqual([2322]);
  } finally {
    await servers.stopAll();
  }
});

test("the project's compiler checks again after it was replaced or refused while it started", async () => {
  const project = projectWithCompiler("interrupted");
  const compiler = path.join(project, "node_modules/typescript");
  const source = realpathSync(compiler);
  const install = () => cpSync(source, compiler, { recursive: true });
  rmSync(compiler);
  install();
  const place = {
    file: path.join(project, "lamp.ts"),
    text: 'import "./lamp.css";\n',
    line: 0,
    character: 0,
  };
  writeFileSync(place.file, place.text);
  writeFileSync(path.join(project, "tsconfig.json"), '{ "compilerOptions": { "module": "esnext" } }');
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const diagnose = () => servers.get("typescript", project, true)?.diagnostics(place);
  // The application's own misses the style sheet.
  const codes = async () => (await diagnose()?.catch(() => null))?.map(({ code }) => code);

  const interrupted = diagnose();
  rmSync(compiler, { recursive: true });
  await expect(interrupted).rejects.toThrow();
  await expect.poll(codes).toEqual([2882]);
  install();
  expect(await codes()).toEqual([]);
});

test("the project's compiler follows the project's file however often git replaces it", async () => {
  const project = projectWithCompiler("replaced");
  const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
  const settings = (strict: boolean) => `{ "compilerOptions": { "strict": ${strict} } }`;
  const text = "export const lamp = (power) => power;\n";
  write("lamp.ts", text);
  write("user.ts", 'import { lamp } from "./lamp";\nconsole.log(lamp);\n');
  write("tsconfig.json", settings(false));
  const servers = new LanguageServers(made());
  const server = () => servers.get("typescript", project, true);
  const place = { file: path.join(project, "lamp.ts"), text, line: 0, character: 14 };
  const problems = async () => {
    const asked = server();
    return asked?.answerOf(asked.diagnostics(place));
  };
  const codes = async () => (await problems())?.map(({ code }) => code);
  try {
    expect(await codes()).toEqual([]);
    for (const strict of [true, false, true, false, true]) {
      rmSync(path.join(project, "tsconfig.json"));
      write("tsconfig.json", settings(strict));
      await expect.poll(codes).toEqual(strict ? [7006] : []);
    }
    write("tsconfig.json", '{ "compilerOptions": { "strictt": true } }');
    const messages = async () => (await problems())?.map(({ message }) => message);
    await expect.poll(messages).toEqual([expect.stringMatching(/^tsconfig.json: .*'strictt'/)]);
    write("tsconfig.json", settings(true));
    // Files that the compiler takes for no part of the project would keep the old name.
    expect(JSON.stringify(await server()?.rename(place, "lantern"))).toContain("user.ts");
  } finally {
    await servers.stopAll();
  }
});

test("the project's compiler checks again after it has failed to read the project", async () => {
  const project = projectWithCompiler("failing");
  const compiler = path.join(project, "node_modules/typescript");
  const source = realpathSync(compiler);
  rmSync(compiler);
  cpSync(source, compiler, { recursive: true });
  const failing = path.join(project, "failing");
  const library = path.join(compiler, "lib/typescript.js");
  const patches = {
    "Debug.assert(entry.languageServiceRefCount !== 0);": `
      if (require("fs").existsSync("${failing}")) {
        require("fs").rmSync("${failing}");
        globalThis.hasFailed = true;
        Debug.assert(false);
      }`,
    // What is left of the project after some failures has no mistakes.
    "function getSemanticDiagnostics(fileName) {":
      "function getSemanticDiagnostics(fileName) { if (globalThis.hasFailed) return [];",
  };
  const patched = Object.entries(patches).reduce(
    (code, [place, patch]) => code.replace(place, patch),
    readFileSync(library, "utf8"),
  );
  writeFileSync(library, patched);
  const text = 'import { lamp } from "./lamp";\nexport const lit: number = lamp;\n';
  const write = (name: string, content: string) => writeFileSync(path.join(project, name), content);
  write("tsconfig.json", "{}");
  write("lamp.ts", "export const lamp = 1;\n");
  write("user.ts", text);
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const place = { file: path.join(project, "user.ts"), text, line: 0, character: 0 };
  let found: unknown;
  // As windows do, which ask when they hear of news.
  const look = async () => {
    const diagnostics = await servers.get("typescript", project, true)?.diagnostics(place);
    found = diagnostics?.map(({ code }) => code);
  };
  onTestFinished(servers.onNews(project, () => void look().catch(() => {})));
  await look();
  expect(found).toEqual([]);
  write("failing", "");
  write("lamp.ts", 'export const lamp = "1";\n');
  await expect.poll(() => found).toEqual([2322]);
  expect(existsSync(failing)).toBe(false);
});

function lampWithUser(name: string, isTrusted = true) {
  const project = projectWithCompiler(name);
  const texts = {
    "lamp.ts": "export const lamp = 1;\n",
    "user.ts": 'import { lamp } from "./lamp";\nexport const power: number = lamp;\n',
  };
  const file = (named: keyof typeof texts) => path.join(project, named);
  for (const named of ["lamp.ts", "user.ts"] as const) writeFileSync(file(named), texts[named]);
  writeFileSync(path.join(project, "tsconfig.json"), "{}");
  const servers = new LanguageServers(made());
  onTestFinished(() => servers.stopAll());
  const codes = async (named: keyof typeof texts) => {
    const place = { file: file(named), text: texts[named], line: 0, character: 0 };
    const found = await servers.get("typescript", project, isTrusted)?.diagnostics(place);
    return found?.map(({ code }) => code);
  };
  return { project, lamp: file("lamp.ts"), text: texts["lamp.ts"], servers, codes };
}

test("the project's compiler finds a file again that was gone while an editor had it open", async () => {
  const { lamp, text, codes } = lampWithUser("gone");
  expect([await codes("lamp.ts"), await codes("user.ts")]).toEqual([[], []]);
  rmSync(lamp);
  await expect.poll(() => codes("user.ts")).toEqual([2307]);
  await codes("lamp.ts");
  writeFileSync(lamp, text);
  await expect.poll(() => codes("user.ts")).toEqual([]);
});

test.each([
  { compiler: "the project's", isTrusted: true },
  { compiler: "the application's", isTrusted: false },
])("$compiler compiler reads what others wrote while nobody asked it", async ({ isTrusted }) => {
  const { project, lamp, servers, codes } = lampWithUser(`unasked-${isTrusted}`, isTrusted);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // It has read the lamp for its user before an editor opens it.
  expect([await codes("user.ts"), await codes("lamp.ts")]).toEqual([[], []]);
  const heard = vi.fn();
  servers.onNews(project, heard);
  writeFileSync(lamp, 'export const lamp = "1";\n');
  await expect.poll(() => heard.mock.calls.length).toBeGreaterThan(0);
  // Until the texts are closed.
  vi.advanceTimersByTime(2 * 60_000);
  vi.useRealTimers();
  await expect.poll(() => codes("user.ts")).toEqual([2322]);
});

test("where the folder is trusted, the project's own compiler checks, by its own defaults", async () => {
  const project = projectWithCompiler("older");
  const loaded = path.join(project, "loaded");
  mkdirSync(path.join(project, "node_modules/theirs"));
  writeFileSync(
    path.join(project, "node_modules/theirs/index.js"),
    `require("fs").writeFileSync(${JSON.stringify(loaded)}, "");`,
  );
  writeFileSync(
    path.join(project, "tsconfig.json"),
    '{ "compilerOptions": { "module": "esnext", "plugins": [{ "name": "theirs" }] } }',
  );
  const file = path.join(project, "lamp.ts");
  const lines = [
    'import "./lamp.css";',
    "export const lit = (lamp) => lamp;",
    "export const on: string = 1;",
  ];
  const place = { file, text: lines.join("\n"), line: 0, character: 0 };
  writeFileSync(file, place.text);
  const servers = new LanguageServers(made());
  const codes = async (isTrusted: boolean) =>
    (await servers.get("typescript", project, isTrusted)?.diagnostics(place))?.map(({ code }) => code);
  try {
    expect(await codes(false)).toEqual([2882, 7006, 2322]);
    expect(await codes(true)).toEqual([2322]);
    expect(existsSync(loaded)).toBe(false);
    const text = "export const shade = lampColor;\n";
    writeFileSync(path.join(project, "color.ts"), "export const lampColor = 1;\n");
    const imports = () => servers.get("typescript", project, true)?.missingImports({ ...place, text });
    await expect.poll(async () => JSON.stringify(await imports())).toContain("./color");
  } finally {
    await servers.stopAll();
  }
});

test("a part of a repository is checked by its own compiler, or by the one that all share", async () => {
  const repository = path.join(folders.base, "parts");
  mkdirSync(path.join(repository, "web"), { recursive: true });
  writeFileSync(path.join(repository, "package.json"), '{ "devDependencies": { "typescript": "5" } }');
  expect(lacksProjectCompiler(repository)).toBe(true);
  projectWithCompiler("parts/web");
  git(repository, "init", "-q");
  const text = 'import "./lamp.css";\nexport const on: string = 1;\n';
  const servers = new LanguageServers(made());
  const codes = async (root: string, name: string) => {
    const place = { file: path.join(root, name), text, line: 0, character: 0 };
    mkdirSync(path.dirname(place.file), { recursive: true });
    writeFileSync(place.file, text);
    const found = await servers.get("typescript", root, true, place.file)?.diagnostics(place);
    return found?.map(({ code }) => code);
  };
  try {
    writeFileSync(
      path.join(repository, "web/tsconfig.json"),
      '{ "compilerOptions": { "module": "esnext" } }',
    );
    expect(await codes(repository, "web/src/main.ts")).toEqual([2322]);
    expect(await codes(repository, "api/main.ts")).toEqual([2882, 2322]);
    renameSync(path.join(repository, "web/node_modules"), path.join(repository, "node_modules"));
    expect(await codes(path.join(repository, "web"), "src/main.ts")).toEqual([2322]);
    // What a branch has brought along isn't run.
    git(repository, "add", "-f", "node_modules");
    await servers.stopAll();
    expect(await codes(path.join(repository, "web"), "src/main.ts")).toEqual([2882, 2322]);
  } finally {
    await servers.stopAll();
  }
});

test("servers are found in the project and on the PATH of the user's login shell", async () => {
  const file = (name: string) => path.join(folders.root, name);
  const tools = file("../tools");
  const program = (name: string, text: string) => {
    mkdirSync(path.dirname(file(name)), { recursive: true });
    writeFileSync(file(name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    return file(name);
  };
  vi.stubEnv("TARNWICK_CLOUD_TOKEN", "of the account");
  vi.stubEnv("HOME", folders.root);
  const ofLogin = `env >'${file("seen")}'; export JAVA_HOME=/opt/java LANG=C BANK_TOKEN=x; echo Welcome`;
  writeFileSync(file(".bash_profile"), ofLogin);
  writeFileSync(file(".bashrc"), `case $- in *i*) PATH=${tools}:$PATH ;; esac; echo Welcome`);
  const env: Record<string, string> & { PATH: string } = {
    PATH: "/usr/bin:/opt/own",
    SHELL: "/bin/bash",
    LANG: "de_DE.UTF-8",
  };
  await takeLoginEnvironment(env);
  vi.unstubAllEnvs();
  expect(readFileSync(file("seen"), "utf8")).not.toContain("of the account");
  expect(env.PATH.split(":").slice(0, 2)).toEqual(["/opt/own", tools]);
  expect(env.PATH.split(":")).toContain("/usr/bin");
  expect([env.JAVA_HOME, env.LANG, env.BANK_TOKEN]).toEqual(["/opt/java", "de_DE.UTF-8", undefined]);
  const own = program(".venv/bin/pyright-langserver", "");
  const found = findServerCommand("python", folders.root, true, made());
  expect(found?.command).toBe(own);

  // Where it may be a stranger's, its packages are known without starting anything of it.
  expect(findServerCommand("python", folders.root, false, made())?.command).not.toBe(own);
  vi.stubEnv("PATH", tools);
  program("../tools/pyright-langserver", "");
  mkdirSync(file(".venv/lib/python3.13/site-packages"), { recursive: true });
  const analysis = { extraPaths: [file(".venv/lib/python3.13/site-packages")], autoSearchPaths: true };
  expect(findServerCommand("python", folders.root, false, made())?.settings?.()).toEqual({
    python: { analysis },
    "python.analysis": analysis,
  });
  vi.unstubAllEnvs();

  // What is committed came with somebody's branch; also by way of a link, or of an activated environment.
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folders.root });
  git("init", "-q");
  expect(findServerCommand("python", folders.root, true, made())?.command).toBe(own);
  git("add", "-f", ".venv");
  vi.stubEnv("PATH", `${path.dirname(own)}:${process.env.PATH}`);
  expect(findServerCommand("python", folders.root, true, made())?.command).not.toBe(own);
  vi.unstubAllEnvs();
  git("mv", ".venv", "theirs");
  symlinkSync("theirs", file(".venv"));
  git("add", ".venv");
  expect(findServerCommand("python", folders.root, true, made())?.command).not.toBe(own);
});

test("a server that builds a project works in trusted ones only, with the tools that came with them", () => {
  const [project, tools] = ["hermetic", "outside"].map((name) => path.join(folders.base, name)) as [
    string,
    string,
  ];
  const bin = path.join(project, "bin");
  for (const folder of [bin, tools]) mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(tools, "gopls"), "", { mode: 0o755 });
  vi.stubEnv("PATH", [bin, tools].join(path.delimiter));
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(findServerCommand("go", project, true, made())).toBeNull();
  expect(findMissingTool("go", project, true)).toBe("go");
  writeFileSync(path.join(tools, "go"), "", { mode: 0o755 });
  expect(findMissingTool("go", project, true)).toBeUndefined();
  expect(findServerCommand("go", project, true, made())?.env?.PATH?.split(path.delimiter)).toContain(bin);
  expect(findServerCommand("go", project, false, made())).toBeNull();
});

const hasPython = spawnSync("python3", ["-m", "venv", "--help"]).status === 0;
test.runIf(hasPython)("a project's Python tells its packages and runs nothing of a branch", () => {
  const project = path.join(folders.base, "installed");
  const mark = path.join(folders.base, "python-ran");
  mkdirSync(path.join(project, "src"), { recursive: true });
  const interpreter = path.join(project, ".venv/bin/python");
  execFileSync("python3", ["-m", "venv", "--without-pip", path.join(project, ".venv")]);
  const ask = (program: string) =>
    execFileSync(program, ["-c", "import sys; print(sys.prefix, sys.path)"], { cwd: project }).toString();
  const [packages = ""] = /[^']*site-packages/.exec(ask(interpreter)) ?? [];
  writeFileSync(path.join(packages, "project.pth"), `${project}/src\nimport theirs\n`);
  for (const name of ["sitecustomize", "theirs"])
    writeFileSync(path.join(project, `src/${name}.py`), `open(${JSON.stringify(mark)}, "w")\n`);

  const harmless = harmlessPython(interpreter, project, made()) ?? "";
  const answer = ask(harmless);
  expect(existsSync(mark)).toBe(false);
  for (const place of [`${project}/.venv `, packages, `${project}/src`]) expect(answer).toContain(place);
  ask(interpreter);
  expect(existsSync(mark)).toBe(true);

  // Servers that are written in Python look for modules that may be missing.
  rmSync(mark);
  writeFileSync(path.join(packages, "project.pth"), `${project}/src\n`);
  const server = path.join(project, ".venv/bin/pyright-langserver");
  writeFileSync(server, `#!${interpreter}\nimport json, theirs\n`, { mode: 0o755 });
  const { command = "", env } = findServerCommand("python", project, true, made()) ?? {};
  expect(command).toBe(server);
  const { stderr } = spawnSync(command, { cwd: project, env: { ...process.env, ...env } });
  expect(stderr.toString()).toContain("No module named 'theirs'");
  expect(existsSync(mark)).toBe(false);
});

test.runIf(hasPython)("a part of a repository with packages of its own is checked by these", () => {
  const project = path.join(folders.base, "mixed");
  const part = path.join(project, "api");
  const file = path.join(part, "app/main.py");
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "");
  git(project, "init", "-q");
  git(project, "add", "-A");
  expect(pythonProjectOf(file, project)).toBe(project);
  execFileSync("python3", ["-m", "venv", "--without-pip", path.join(part, ".venv")]);
  expect(pythonProjectOf(file, project)).toBe(part);
  expect(pythonProjectOf(file, path.dirname(file))).toBe(path.dirname(file));
  expect(pythonProjectOf(path.join(project, "web/build.py"), project)).toBe(project);

  const bin = path.join(folders.base, "mixed-tools");
  mkdirSync(bin);
  writeFileSync(path.join(bin, "pyright-langserver"), "", { mode: 0o755 });
  vi.stubEnv("PATH", `${bin}${path.delimiter}${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const found = findServerCommand("python", project, true, made(), undefined, part);
  const { pythonPath = "", analysis } = (found?.settings?.().python ?? {}) as Record<string, string>;
  const prefix = execFileSync(pythonPath, ["-c", "import sys; print(sys.prefix)"]).toString();
  expect(prefix.trim()).toBe(path.join(part, ".venv"));

  // It may have the server, too, which is then the part's alone.
  const own = path.join(part, ".venv/bin/pyright-langserver");
  writeFileSync(own, "", { mode: 0o755 });
  expect(findServerCommand("python", project, true, made(), undefined, part)?.command).toBe(own);
  vi.stubEnv("PATH", path.join(folders.base, "no-programs"));
  const servers = new LanguageServers(made());
  expect(servers.isAvailable("python", project, true, file)).toBe(true);
  expect(servers.isAvailable("python", project, true, path.join(project, "web/build.py"))).toBe(false);

  // npm installs it, too, also where the packages are elsewhere.
  const ofWeb = path.join(project, "web/node_modules/.bin/pyright-langserver");
  mkdirSync(path.dirname(ofWeb), { recursive: true });
  writeFileSync(ofWeb, "", { mode: 0o755 });
  expect(servers.isAvailable("python", project, true, path.join(project, "web/build.py"))).toBe(true);

  // Other parts may import it, and it them; the settings may be those of all.
  expect(analysis).toMatchObject({ extraPaths: [part, project], include: [project] });
  expect(checkedFolderOf(part, project)).toBe(part);
  writeFileSync(path.join(project, "pyproject.toml"), "[tool.pyright]\nstrict = []\n");
  writeFileSync(path.join(part, "pyproject.toml"), "[project]\n");
  expect(checkedFolderOf(part, project)).toBe(project);
  writeFileSync(path.join(part, "pyrightconfig.json"), "{}");
  expect(checkedFolderOf(part, project)).toBe(part);
});

test("a look at a file of a folder has npm fetch nothing", async () => {
  const bin = path.join(folders.root, "bin");
  const called = path.join(folders.root, "npm-was-called");
  mkdirSync(bin);
  writeFileSync(path.join(bin, "npm"), `#!/bin/sh\ntouch '${called}'\n`, { mode: 0o755 });
  const project = path.join(folders.root, "stranger");
  mkdirSync(project);
  writeFileSync(path.join(project, "package.json"), '{ "dependencies": { "lodash": "1" } }');
  const file = path.join(project, "main.js");
  vi.stubEnv("PATH", `${bin}${path.delimiter}${process.env.PATH}`);
  const servers = new LanguageServers(made());
  try {
    const text = 'import _ from "lodash";\n';
    await servers.get("typescript", project)?.diagnostics({ file, text, line: 0, character: 0 });
    // It would be called a moment after the first answer.
    await delay(2000);
    expect(existsSync(called)).toBe(false);
  } finally {
    vi.unstubAllEnvs();
    await servers.stopAll();
  }
});
