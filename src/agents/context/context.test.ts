// @vitest-environment jsdom
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { startTestServer, type TestServer } from "../../services/testing/httpServer.ts";
import {
  createRepository,
  git,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../../services/testing/localService.ts";
import { setWorkspaceRoot } from "../../services/workspace/root.ts";
import {
  appendBranchAndChatContext,
  buildWebContext,
  hasContextMentions,
  parseBranchAndChatMentions,
  parseMentions,
  resolveMentions,
  setChatLookup,
} from "./index.ts";

describe("mentions", () => {
  test.each([
    ["see @src/app.ts, and @README.md.", { files: ["src/app.ts", "README.md"] }],
    ["write to ada@example.org (@a.ts)", { files: ["example.org", "a.ts"] }],
    [
      "@folder:/src @docs:api. @codebase:login @symbol:run",
      {
        folders: ["src"],
        docs: ["api"],
        codebase: ["login"],
        symbols: ["run"],
        files: [],
      },
    ],
    ["compare @web prices @file.ts", { web: ["compare prices"], files: ["file.ts"] }],
    ["read @web https://a.b/c. Then stop", { web: ["https://a.b/c"] }],
    ["mend @webpack.config.js and my secret", { web: [], files: ["webpack.config.js"] }],
    ["@Git", { git: true }],
    ["@github", { git: false }],
  ])("in %j", (prompt, expected) => {
    expect(parseMentions(prompt)).toMatchObject(expected);
  });

  // A branch needs the start or a space before it and no colon behind it. Both spellings of the
  // title become "release planning", since hyphens turn into spaces, so the list holds it once.
  test.each([
    ["@branch and more", true, []],
    ["a@branch", false, []],
    ["@branch:main", false, []],
    ['like @chats:"release planning" or @chat:release-planning.', false, ["release planning"]],
  ])("of branches and conversations in %j", (prompt, branch, chats) => {
    expect(parseBranchAndChatMentions(prompt)).toEqual({ branch, chats });
  });

  test("are seen at a glance", () => {
    expect(["plain", "@branch:x", "@chat:y", "see @a"].map(hasContextMentions)).toEqual([
      false,
      true,
      true,
      true,
    ]);
  });
});

// The tests share one repository, and the last one changes its branch and its guide, so the one
// that expects the first text of the guide must run before it.
describe("in a repository", () => {
  let workspace: TestWorkspace;
  let root: string;
  beforeAll(async () => {
    workspace = await startTestWorkspace();
    root = createRepository(workspace, "app", {
      ".gitignore": "private/\n",
      "src/app.ts": "export function run(task) {\n  task();\n}\n",
      "src/main.ts": 'import { run } from "./app.ts";\nrun();\n',
      "docs/guide.md": "# Guide\n",
    });
    writeFiles(root, { "private/notes.md": "secret plan\n" });
    setWorkspaceRoot(root);
  });
  afterAll(() => workspace.close());

  test("files come from the editor before the disk, each once", async () => {
    const open = [{ path: "src/app.ts", content: "edited" }];
    expect(await resolveMentions("@app.ts @src/app.ts @folder:src @private/notes.md @gone.ts", open)).toEqual(
      [
        "// @file src/app.ts (typescript)\nedited",
        "// @file private/notes.md (markdown)\nsecret plan\n",
        '// @folder src/main.ts (typescript)\nimport { run } from "./app.ts";\nrun();\n',
      ],
    );
  });

  test("symbols give their definition and their uses", async () => {
    const [definition, uses, missing] = await resolveMentions("@symbol:run @symbol:nothing", []);
    expect(definition).toMatch(/^\/\/ @symbol run \(def\) src\/app.ts:1\nexport function run/);
    expect(uses).toContain("src/main.ts:2: run();");
    expect(missing).toBe("// @symbol nothing: no definition or references found");
  });

  test("a search without an index goes by the words of paths", async () => {
    // Without a repoId no index is asked. Of the words where, is, the and guide only the last
    // occurs in a path, so docs/guide.md scores 3 and the others 0.
    expect(await resolveMentions("where is the guide? @codebase", [])).toEqual([
      "// @codebase docs/guide.md (markdown)\n# Guide\n",
    ]);
  });

  test("the working tree and the branch", async () => {
    expect(await resolveMentions("@git", [])).toEqual([
      "// @git: working tree is clean (no changes vs HEAD)",
    ]);
    git(root, "checkout", "-qb", "topic");
    // Nothing is committed, so "+more" below shows that the diff of the branch takes in the
    // working tree.
    writeFiles(root, { "docs/guide.md": "# Guide\nmore\n" });
    expect((await resolveMentions("@git", []))[0]).toContain("docs/guide.md  +1 -0\n\nDiff (vs HEAD):\ndiff");
    const goal = await appendBranchAndChatContext("review @branch");
    expect(goal).toMatch(/^review @branch\n\n\/\/ @branch topic vs main\nChanged files:\n[\s\S]*\+more/);
  });
});

test("earlier conversations are found by the registered lookup, and keep their end", async () => {
  expect(await appendBranchAndChatContext("as in @chats:plans")).toContain("no past conversation matches");
  // Of 7000 characters the last 6000 stay behind the "…"; with prompt and header the goal comes to
  // 6077, within the 6200 checked below.
  setChatLookup((title) => ({ title: title.toUpperCase(), text: "x".repeat(7000) }));
  const goal = await appendBranchAndChatContext("as in @chats:plans");
  expect(goal).toContain('// @chats "PLANS" (earlier conversation, for reference)\n…xxx');
  expect(goal.length).toBeLessThan(6200);
  // As the shell's search does, which answers only the latest question.
  let latest = "";
  setChatLookup(async (title) => {
    latest = title;
    await new Promise((resolve) => setTimeout(resolve));
    // A lookup that ran beside the next one would find the other title in latest and answer null,
    // so both texts arrive only when the lookups run one after the other.
    return latest === title ? { title, text: `about ${title}` } : null;
  });
  expect(await appendBranchAndChatContext("@chats:one @chats:two")).toMatch(/about one[\s\S]*about two/);
  setChatLookup(null);
  expect(await appendBranchAndChatContext("@branch:x")).toBe("@branch:x");
});

describe("the web", () => {
  let site: TestServer;
  beforeAll(async () => {
    site = await startTestServer(({ url }, response) => {
      if (url === "/gone") return void response.writeHead(404).end();
      // The first result has no link and must be skipped. The second carries its target encoded
      // once more, so decoding it twice would spoil the "%25" in the path.
      response.end(
        url.startsWith("/search")
          ? `<div class="result"><a class="result__a">no address</a></div>
             <div class="result"><a class="result__a" href="/r?uddg=${encodeURIComponent(`${site.url}/100%25`)}"> Page </a>
             <i class="result__snippet">About it</i></div>`
          : "<title>T</title><nav>Menu</nav><main><h1>One</h1><p>two  three</p>\n\n\n\n<script>x</script><p>four</p></main>",
      );
    });
    buildSettings.webSearchUrl = `${site.url}/search`;
  });
  afterAll(() => site.close());
  beforeEach(() => {
    // Requests of earlier tests would otherwise stand first in the list that the search test looks
    // into.
    site.requests.length = 0;
  });

  test("a page is what a reader reads of it", async () => {
    // Title, menu and script are left out, and runs of spaces or of empty lines shrink to one.
    expect(await buildWebContext(`${site.url}/page`)).toBe(
      `// @web ${site.url}/page\nOne\ntwo three\n\nfour`,
    );
    expect(await buildWebContext(`${site.url}/gone`)).toBeNull();
  });

  test("a search gives its results and the text of the first", async () => {
    expect(await buildWebContext("tea & milk")).toBe(
      `// @web search: tea & milk\n1. Page\n   ${site.url}/100%25\n   About it\n\n// @web top result · ${site.url}/100%25\nOne\ntwo three\n\nfour`,
    );
    // An unencoded "&" would end the query after "tea".
    expect(site.requests[0]?.url).toBe("/search?q=tea%20%26%20milk");
  });
});
