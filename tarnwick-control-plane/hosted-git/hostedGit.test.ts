/*
 * Checks hosted repositories from two sides at once: requests go through the control plane's HTTP
 * API, while pushes and hand-made git states are put straight into the repository folders that the
 * same process serves. A helper makes a repository as Ada and returns its reply together with
 * functions bound to its address and folder; the pull request tests build on it with branches to
 * open pulls from. Ada, Bob and one running control plane are shared by nearly all tests, and
 * nothing is reset between them. Repository names and searched words therefore have to differ from
 * test to test, and lists that span repositories are filtered or matched by id.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { commitFiles } from "../testing/commitFiles.ts";
import { startTeam } from "../testing/team.ts";
import { startTestControlPlane, type TestAccount } from "../testing/testControlPlane.ts";
import { gitLine } from "./git.ts";

/**
 * Started once, before any test is registered. What one test leaves behind, such as repositories,
 * notifications and search hits, is still there for the next.
 */
const { cloud, ada, bob } = await startTeam("Ada", "Bob");

/**
 * Fields other than these two are `unknown`: tests compare them through matchers instead of
 * reading them.
 */
interface RepositoryReply {
  id: string;
  slug: string;
  [field: string]: unknown;
}

/**
 * Ada is the maker of whatever this returns. The spread fields are those of the creation reply and
 * don't follow later changes, so a test that wants the current state asks with `get("")`. Without
 * files the repository stays without a commit, which the test of the first pushed branch relies
 * on.
 */
async function create(name: string, files: Record<string, string> = {}, fields: object = {}) {
  const repository = await ada.json<RepositoryReply>("/v1/core/repos", { name, ...fields });
  const folder = cloud.services.git.folderOf(repository.id);
  const address = `/v1/core/repos/${repository.id}`;
  // `from` names the branch that a new one starts at. Naming the new branch itself, as the "alone"
  // test does, gives it a history that shares no commit with main.
  const commit = async (branch: string, changed: Record<string, string>, from = "main") => {
    await commitFiles(folder, branch, changed, from);
    // The commit went past the API. Reading the repository once lets the control plane meet the
    // new state before the test goes on.
    await ada.json(address);
  };
  if (Object.keys(files).length > 0) await commit("main", files);
  return {
    ...repository,
    commit,
    git: (...args: string[]) => gitLine(folder, args),
    // With `never` as the default, a caller that wants to read a field of the reply has to name
    // its type; one that just compares it needn't.
    get: <T = never>(rest: string) => ada.json<T>(address + rest),
    send: <T = Record<string, unknown>>(rest: string, body: object = {}, method?: string) =>
      ada.json<T>(address + rest, body, method),
    // Uses `request`, since the status of a failed answer is wanted here. Status and detail become
    // one string, such as "409 This pull request has changed. Look at it again.", so that one
    // pattern checks both. An answer that isn't a refusal turns into something like "200
    // undefined" and fails the pattern.
    refusal: async (rest: string, body?: object, who = ada, method?: string) => {
      const reply = await who.request(address + rest, body, method);
      return `${reply.status} ${((await reply.json()) as { detail: string }).detail}`;
    },
  };
}

describe("repositories", () => {
  test("have an address that stays, and a name that nobody else's private one takes", async () => {
    // The umlaut loses its dots, and what is neither letter nor digit shrinks to single dashes
    // with none at the end: "Büro & Co." gives "buro-co".
    const { id, slug } = await create("Büro & Co.");
    expect(slug).toBe("buro-co");
    const renamed = { name: "Office", description: "", archived: true };
    expect(await ada.json(`/v1/core/repos/${id}`, renamed, "PATCH")).toMatchObject({ ...renamed, slug });
    expect((await ada.json<RepositoryReply[]>("/v1/core/repos")).map((one) => one.id)).not.toContain(id);
    expect(await ada.json("/v1/core/repos?include_archived=true")).toContainEqual(
      expect.objectContaining({ id }),
    );
    // Ada's repository is private, archived and called "Office" by now, yet its slug is still
    // taken. Bob gets the next free one instead of a refusal, which would tell him of a repository
    // he can't see.
    expect((await bob.json<RepositoryReply>("/v1/core/repos", { name: "Büro & Co." })).slug).toBe(
      "buro-co-2",
    );
    // Among one's own repositories a taken name is refused, whatever its case and even if the
    // holder is archived.
    expect((await ada.request("/v1/core/repos", { name: "office" })).status).toBe(409);
    // Git takes none of these as a branch name: the first would read as an option, the second as a
    // range, and the third holds a space.
    for (const default_branch of ["-f", "a..b", "a b"]) {
      expect((await ada.request("/v1/core/repos", { name: "x", default_branch })).status).toBe(422);
    }
  });

  test("follow the branch that is pushed first", async () => {
    const repository = await create("old project");
    await repository.commit("master", { "a.txt": "a" });
    expect(await repository.get("")).toMatchObject({ default_branch: "master", empty: false });
    // The folder's own HEAD has to move along with the API's answer, because git itself goes by
    // HEAD when somebody clones.
    expect(await repository.git("symbolic-ref", "HEAD")).toBe("refs/heads/master");
    expect(await repository.refusal("", { default_branch: "gone" }, ada, "PATCH")).toMatch(/^404 .*“gone”/);
  });

  test("outlive the control plane, as does the key that its SSH server shows", async () => {
    const dataFolder = mkdtempSync(path.join(tmpdir(), "hosted-git-"));
    onTestFinished(() => rmSync(dataFolder, { recursive: true, force: true }));
    const hostKey = () => readFileSync(path.join(dataFolder, "ssh_host_key"), "utf8");
    const first = await startTestControlPlane({}, { dataFolder });
    const eve = await first.signUp("Eve");
    const { id } = await eve.json<RepositoryReply>("/v1/core/repos", { name: "kept" });
    await commitFiles(first.services.git.folderOf(id), "main", { "a.txt": "a" });
    // The SSH door opens in the background after the start, and `sshPort` is null until then. Both
    // are awaited: the first control plane for its key file, the shared one for a port that is
    // surely in use.
    for (const { services } of [cloud, first]) await expect.poll(() => services.git.sshPort).toBeTruthy();
    // Read before closing, as the key has to be compared with what the second start finds in the
    // same data folder.
    const [key, port] = [hostKey(), cloud.services.git.sshPort ?? 0];
    await first.close();

    // Another one holds the port by now: that costs SSH, and nothing else.
    const second = await startTestControlPlane({ ssh: { port } }, { dataFolder });
    onTestFinished(second.close);
    const reply = await fetch(`${second.url}/v1/core/repos/${id}`, {
      headers: { authorization: `Bearer ${eve.apiToken}` },
    });
    expect(await reply.json()).toMatchObject({ name: "kept", empty: false });
    // The failed opening is caught and logged, so the port stays null while the request above was
    // still answered. The key file is the one from the first start.
    expect([hostKey(), second.services.git.sshPort]).toEqual([key, null]);
  });

  test("are changed and deleted by their maker, or the workspace's owner", async () => {
    const made = await bob.json<RepositoryReply>("/v1/core/repos", { name: "Bob's", visibility: "internal" });
    const shared = await create("Ada's", {}, { visibility: "internal" });
    // Bob may see an internal repository, hence 403. One that he can't see would answer 404.
    expect(await shared.refusal("", { archived: true }, bob, "PATCH")).toMatch(/^403 Only the person/);
    expect(await shared.refusal("", undefined, bob, "DELETE")).toMatch(/^403/);
    const address = `/v1/core/repos/${made.id}`;
    // Owning the workspace lets Ada delete Bob's repository further down, but not close it to
    // others.
    expect((await ada.request(address, { visibility: "private" }, "PATCH")).status).toBe(403);
    const own = `/v1/core/repos/${shared.id}`;
    await ada.json(own, { visibility: "private" }, "PATCH");
    // A form that was loaded while the repository was internal sends that old value back along
    // with the new description. The description is taken, the visibility isn't.
    const formOfBefore = { description: "New words", visibility: "internal" };
    expect(await ada.json(own, formOfBefore, "PATCH"), "what was closed since stays closed").toMatchObject({
      description: "New words",
      visibility: "private",
    });
    // Sent alone, the same value is a wish of its own and does open the repository again.
    await ada.json(own, { visibility: "internal" }, "PATCH");
    expect((await ada.request(address, undefined, "DELETE")).status).toBe(204);
    // `removeFolder` first renames the folder and then deletes it, so its old place is empty even
    // if deleting takes long.
    expect(existsSync(cloud.services.git.folderOf(made.id))).toBe(false);
    expect((await bob.request(address)).status).toBe(404);
  });
});

describe("contents", () => {
  test("are listed and read by branch, whatever the names", async () => {
    // The quoted name is in git's own notation: backslash and t within the quotes stand for one
    // tab, which the listing below shows as a real one.
    const repository = await create("names", {
      "read me.md": "hello\n",
      "-r/-x": "dash\n",
      "src/ü.txt": "umlaut\n",
      "src/*.txt": "star\n",
      "data.bin": "a\0b",
      '"tab\\there.txt"': "tab\n",
    });
    await repository.commit("feature", { "new.txt": "new\n" });
    expect(await repository.get("/branches")).toEqual([
      { name: "feature", is_default: false },
      { name: "main", is_default: true },
    ]);
    // Folders come before files, each group by name. Sizes are bytes of content: "a\0b" has 3,
    // "hello\n" has 6, and folders count as 0.
    expect(await repository.get("/tree")).toEqual([
      { name: "-r", path: "-r", type: "tree", size: 0 },
      { name: "src", path: "src", type: "tree", size: 0 },
      { name: "data.bin", path: "data.bin", type: "blob", size: 3 },
      { name: "read me.md", path: "read me.md", type: "blob", size: 6 },
      { name: "tab\there.txt", path: "tab\there.txt", type: "blob", size: 4 },
    ]);
    const names = async (query: string) =>
      (await repository.get<{ name: string }[]>(`/tree?${query}`)).map(({ name }) => name);
    expect(await names("path=src")).toEqual(["*.txt", "ü.txt"]);
    expect(await names("ref=feature")).toContain("new.txt");
    const read = (path: string) => repository.get(`/blob?path=${encodeURIComponent(path)}`);
    expect(await read("-r/-x")).toEqual({ text: "dash\n", truncated: false });
    // Taken as a pattern, this path would match `src/ü.txt` as well. Getting just "star" shows
    // that it is read literally.
    expect(await read("src/*.txt")).toEqual({ text: "star\n", truncated: false });
    expect(await repository.refusal("/blob?path=data.bin")).toMatch(/^415 .*isn't text/);
  });

  test("are reached by nothing but branches and the paths in them", async () => {
    const repository = await create("safe", { "a.txt": "a" });
    // Each of these would mean something to git or to the file system: an option, a revision
    // expression, a way out of the folder, a NUL that ends an argument early. `main~0` even names
    // the same commit as `main`, but it isn't a branch name, so it gets the same 404.
    for (const query of [
      "/tree?ref=--output%3Dx",
      "/tree?ref=main~0",
      "/tree?ref=../../other/refs/heads/main",
      "/tree?path=../..",
      "/blob?path=../config",
      "/blob?path=",
      "/blob?path=a%00b",
      "/tree?ref=ma%00in",
      "/commits?ref=-p",
    ])
      expect(await repository.refusal(query), query).toMatch(/^404 (There is no|Nothing here)/);
  });

  test("are those that were pushed, though others were put in their place", async () => {
    const repository = await create("replaced", { "a.sh": "evil\n" });
    await repository.commit("other", { "a.sh": "safe\n" });
    const blobs = await Promise.all(
      ["main", "other"].map((name) => repository.git("rev-parse", `${name}:a.sh`)),
    );
    const head = await repository.git("rev-parse", "main");
    // Git reads the replacement wherever it meets the replaced object, unless told not to. A plain
    // read of `main:a.sh` would now give "safe".
    await repository.git("update-ref", `refs/replace/${blobs[0]}`, blobs[1] ?? "");
    // A commit that replaces itself sends git in a circle until it gives up, so the history can be
    // listed only if replacements are ignored.
    await repository.git("update-ref", `refs/replace/${head}`, head);
    expect(await repository.get("/blob?path=a.sh")).toMatchObject({ text: "evil\n" });
    expect(await repository.get("/commits")).toHaveLength(1);
  });

  test("that are large come in part", async () => {
    // 13 characters, or 15 bytes, per line make 780,000 characters and 900,000 bytes in all.
    const repository = await create("large", { "long.txt": "ünïcode line\n".repeat(60_000) });
    const { text, truncated } = await repository.get<{ text: string; truncated: boolean }>(
      "/blob?path=long.txt",
    );
    expect(truncated).toBe(true);
    expect(text.length).toBeGreaterThan(300_000);
    // The cut falls after a whole line. One made at a mere number of bytes could split a line, or
    // one of the two-byte letters.
    expect(text).toMatch(/ünïcode line\n$/);
  });

  test("are searched in all repositories that one may see", async () => {
    // The second line has 1,811 characters with the word in the middle. A hit shorter than 400
    // that still holds the word must be cut around the match, not from the start of the line.
    const text = `first\n${"x".repeat(900)} Needle-42 ${"y".repeat(900)}\n`;
    // The path has a colon of its own: `placeLines` takes what follows the first colon, the one
    // after the commit, so the rest survives. The NUL makes the image binary, which `git grep -I`
    // passes over.
    const own = await create("searched", { "a b/c:1.txt": text, "image.png": "\0needle-42" });
    await create("searched too", { "b.txt": "NEEDLE-42\n" }, { visibility: "internal" });
    type Found = {
      hits: { repo_name: string; path: string; line: number; text: string }[];
      truncated: boolean;
    };
    const find = (who: TestAccount, query: string) => who.json<Found>(`/v1/core/search?${query}`);
    /** A text that isn't ready in time is left out, which the answer says: it is there for whoever asks again. */
    const findAll = (who: TestAccount, query: string) =>
      vi.waitFor(async () => {
        const found = await find(who, query);
        expect(found.truncated).toBe(false);
        return found.hits;
      });
    // Hits of the repository made later come first, and case plays no part in finding them.
    const hits = await findAll(ada, "q=needle-42");
    expect(hits).toEqual([
      expect.objectContaining({ repo_name: "searched too", path: "b.txt", line: 1, text: "NEEDLE-42" }),
      expect.objectContaining({ repo_name: "searched", path: "a b/c:1.txt", line: 2 }),
    ]);
    expect(hits[1]?.text).toContain("Needle-42");
    expect(hits[1]?.text.length).toBeLessThan(400);
    expect((await findAll(bob, "q=needle-42")).map((hit) => hit.repo_name)).toEqual(["searched too"]);
    expect(await findAll(ada, `q=needle-42&repo_id=${own.id}`)).toHaveLength(1);
    // Reaching the limit counts as truncated too. `findAll` would wait in vain here, since it asks
    // again until nothing was left out.
    expect(await find(ada, "q=needle-42&limit=1")).toMatchObject({ truncated: true });
    expect(await findAll(ada, "q=--help")).toEqual([]);
  });
});

test("a broken repository and one that holds itself keep nobody from searching the others", async () => {
  const files = { "a.txt": "x\nnew needle-7\n", '"line\\nbreak.txt"': "needle-7", "z.txt": "" };
  const good = await create("good", files);
  const broken = await create("broken", { "a.txt": "needle-7\n" });
  // The branch still names its commit, but the objects behind it can't be read any more.
  rmSync(path.join(cloud.services.git.folderOf(broken.id), "objects/pack"), { recursive: true });
  const nested = await create("nested", { "a.txt": "needle-7\n" });
  let tree = await nested.git("rev-parse", "main^{tree}");
  // Each round makes a tree that holds the previous one ten times. Ten small objects thus lead to
  // 10^10 copies of `a.txt`, far more text than can be written out.
  for (let level = 0; level < 10; level++) {
    const input = Array.from({ length: 10 }, (_, n) => `040000 tree ${tree}\t${n}\n`).join("");
    // Calls `gitLine` itself because `nested.git` passes arguments but no input, and `mktree`
    // reads its entries from there.
    tree = await gitLine(cloud.services.git.folderOf(nested.id), ["mktree"], { input });
  }
  const author = ["-c", "user.name=Eve", "-c", "user.email=eve@example.com"];
  await nested.git(
    "update-ref",
    "refs/heads/main",
    await nested.git(...author, "commit-tree", "-m", "x", tree),
  );

  // Swallows a single complaint, which the unreadable repository is expected to cause. Later ones
  // reach the real console.
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  const before = Date.now();
  type Found = { hits: { repo_id: string; path: string; line: number; text: string }[]; truncated: boolean };
  const { hits, truncated } = await ada.json<Found>("/v1/core/search?q=Needle-7");
  // Making a text may go on for 20 seconds, but a search waits about 2 for it. The bound shows
  // that the endless tree isn't waited for.
  expect(Date.now() - before).toBeLessThan(9000);
  expect(truncated).toBe(true);
  // Just the good repository is compared, as the nested one may or may not add hits of its own.
  expect(hits.filter(({ repo_id }) => repo_id === good.id)).toMatchObject([
    { path: "a.txt", line: 2, text: "new needle-7" },
    { path: "line\nbreak.txt", line: 1, text: "needle-7" },
  ]);
});

test("a search over many repositories finds packed branches, and those beside very long lines", async () => {
  const packed = await create("packed", { "a.txt": "needle-6\n" });
  // Moves the branch from its own file under `refs/heads` into `packed-refs`. A search that looked
  // for branch files alone would miss this repository.
  await gitLine(cloud.services.git.folderOf(packed.id), ["pack-refs", "--all"]);
  await create("long lines", { "a.txt": `needle-6 ${"x".repeat(5_000_000)}\n` });
  await vi.waitFor(async () => {
    const found = await ada.json<{ hits: { repo_name: string }[] }>("/v1/core/search?q=needle-6");
    expect(found.hits.map((hit) => hit.repo_name)).toEqual(["long lines", "packed"]);
  });
});

test("a search makes its kept text anew when half of it was lost", async () => {
  const { id } = await create("half kept", { "a.txt": "needle-9" });
  const search = () => ada.json<{ hits: object[] }>(`/v1/core/search?repo_id=${id}&q=needle-9`);
  expect((await search()).hits).toHaveLength(1);
  const kept = path.join(cloud.services.git.folderOf(id), "search-text");
  // Kept text is a pair: the lines, and a `.files` list that says which file each line belongs to.
  // Without the list `isGone` holds, and `findOrMake` writes both again instead of using the lines
  // that are left.
  for (const name of readdirSync(kept)) if (name.endsWith(".files")) rmSync(path.join(kept, name));
  expect((await search()).hits).toHaveLength(1);
});

test("a push hides nothing from those who search at that moment", async () => {
  const { id } = await create("busy", { "a.txt": "needle-8\n" });
  const folder = cloud.services.git.folderOf(id);
  // An earlier test has already put a spy on this method. Clearing it drops the calls counted
  // there, so that the check at the end sees those of this test.
  const complaints = vi.spyOn(console, "error").mockClear();
  const searches: Promise<{ hits: object[]; truncated: boolean }>[] = [];
  // The searches aren't awaited within the loop. The next push can thus make a newer text, and
  // remove the older one, while an earlier search is still reading.
  for (let round = 0; round < 20; round++) {
    await commitFiles(folder, "main", { "a.txt": `needle-8 ${round}\n` });
    searches.push(ada.json(`/v1/core/search?repo_id=${id}&q=needle-8`));
  }
  // On a busy computer a text may not be ready in time, which the answer then says.
  const missed = (await Promise.all(searches)).filter(({ hits, truncated }) => !hits.length && !truncated);
  expect(missed).toEqual([]);
  expect(complaints.mock.calls).toEqual([]);
});

describe("pull requests", () => {
  interface PullReply {
    number: number;
    state: string;
    /**
     * Null when it can't be told, as when the source or the target branch is gone.
     */
    mergeable: boolean | null;
    merge_commit: string | null;
    [field: string]: unknown;
  }
  const lines = (changes: Record<number, string> = {}) =>
    Array.from({ length: 20 }, (_, index) => `${changes[index + 1] ?? `line ${index + 1}`}\n`).join("");

  // The branches all start at main's first commit, but no pull request is opened yet: numbers
  // follow the order in which the test calls `open`.
  async function createWithPulls(name: string, branches: Record<string, Record<string, string>>) {
    const repository = await create(name, { "a.txt": lines() });
    const open = (source_branch: string, target_branch = "main") =>
      repository.send<PullReply>("/pulls", { title: `From ${source_branch}`, source_branch, target_branch });
    for (const [branch, files] of Object.entries(branches)) await repository.commit(branch, files);
    return { ...repository, open };
  }

  test("that touch the same lines: the second says so before it is merged", async () => {
    const repository = await createWithPulls("conflicts", {
      one: { "a.txt": lines({ 3: "by one" }) },
      two: { "a.txt": lines({ 3: "by two" }) },
      three: { "a.txt": lines({ 18: "by three" }), "b/new.txt": "new\n" },
    });
    const [one, two, three] = [
      await repository.open("one"),
      await repository.open("two"),
      await repository.open("three"),
    ];
    expect([one, two, three].map(({ number, mergeable }) => [number, mergeable])).toEqual([
      [1, true],
      [2, true],
      [3, true],
    ]);
    expect(three).toMatchObject({ additions: 2, deletions: 1, changed_files: 2 });
    expect(await repository.get("")).toMatchObject({ open_pulls: 3 });

    const merged = await repository.send<PullReply>("/pulls/1/merge", { delete_source: true });
    expect(merged).toMatchObject({ state: "merged", merge_commit: expect.stringMatching(/^\w{40}$/) });
    const open = await repository.get<PullReply[]>("/pulls");
    expect(open.map(({ number, mergeable }) => [number, mergeable])).toEqual([
      [3, true],
      [2, false],
    ]);
    expect(await repository.refusal("/pulls/2/merge", {})).toMatch(/^409 .*conflict/);
    await repository.send("/pulls/3/merge", { message: "Both" });

    expect(await repository.git("show", "main:a.txt")).toBe(lines({ 3: "by one", 18: "by three" }).trim());
    expect(await repository.git("log", "-1", "--format=%s by %an", "main")).toBe("Both by Ada");
    expect(await repository.git("branch")).not.toContain("one");
    // Though its branch is gone.
    const diff = await repository.get<{ patch: string; files: object[] }>("/pulls/1/diff");
    expect(diff.patch).toContain("+by one");
    expect(diff.files).toMatchObject([{ path: "a.txt", additions: 1, deletions: 1 }]);
  });

  test("follow their branches", async () => {
    const repository = await createWithPulls("moving", {
      work: { "a.txt": lines({ 3: "once" }) },
      fix: { "fix.txt": "fix\n" },
      stacked: { "top.txt": "top\n" },
    });
    await repository.open("work");
    await repository.open("fix");
    await repository.open("stacked", "work");
    await repository.commit("work", { "more.txt": "more\n" });
    const states = async () =>
      Object.fromEntries(
        (await repository.get<PullReply[]>("/pulls?state=all")).map((pull) => [pull.number, pull]),
      );
    // Pushed after opening: the pull request had one changed file then, and has two now.
    expect((await states())[1]).toMatchObject({ changed_files: 2 });

    // Merged by hand.
    await repository.git("update-ref", "refs/heads/main", "fix");
    // Main now has all of `fix`, so the next read finds the pull request merged. It still counts
    // its one file, though the two branches no longer differ.
    expect((await states())[2]).toMatchObject({ state: "merged", changed_files: 1 });

    await repository.send("/pulls/1/merge", { delete_source: true });
    // Its target `work` was deleted with the merge, and what that held is in main, so it moves
    // there.
    expect((await states())[3]).toMatchObject({ target_branch: "main", mergeable: true });
    await repository.git("update-ref", "-d", "refs/heads/stacked");
    // A missing source branch doesn't close the pull request. Its changes can still be shown, and
    // it can be closed and reopened, but whether it merges is unknown.
    expect((await states())[3]).toMatchObject({ state: "open", mergeable: null });
    expect(await repository.send("/pulls/3/close")).toMatchObject({ state: "closed" });
    expect(await repository.get("/pulls/3/diff")).toMatchObject({ patch: expect.stringContaining("+top") });
    expect(await repository.send("/pulls/3/reopen")).toMatchObject({ state: "open", mergeable: null });
    expect(await repository.refusal("/pulls/1/reopen", {})).toMatch(/^409 .*merged/);
  });

  test("go to the default branch once that has what their target had", async () => {
    const repository = await createWithPulls("retargeted", {
      work: { "a.txt": lines({ 3: "once" }) },
      stacked: { "top.txt": "top\n" },
      fix: { "fix.txt": "fix\n" },
    });
    await repository.open("stacked", "work");
    await repository.open("fix");
    const targets = async () =>
      (await repository.get<PullReply[]>("/pulls")).map(({ target_branch, mergeable }) => [
        target_branch,
        mergeable,
      ]);
    await repository.git("branch", "-m", "work", "unmerged");
    // `work` is gone and main lacks its commit. Moving the stacked pull request now would show the
    // commits of `work` as its own, so it keeps its target.
    expect(await targets()).toEqual([
      ["main", true],
      ["work", null],
    ]);
    await repository.git("update-ref", "refs/heads/main", "unmerged");
    await repository.git("branch", "trunk", "main");
    await repository.send("", { default_branch: "trunk" }, "PATCH");
    await repository.git("branch", "-D", "main");
    // One step covers both: the pull request for `work` finds its commits in the new default
    // branch, and the one for main loses its target by the deletion.
    expect(await targets()).toEqual([
      ["trunk", true],
      ["trunk", true],
    ]);
  });

  test("need something to merge, in a repository that takes it", async () => {
    const repository = await createWithPulls("refused", { work: { "b.txt": "b\n" } });
    const propose = (source_branch: string, target_branch: string) =>
      repository.refusal("/pulls", { title: "x", source_branch, target_branch });
    expect(await propose("main", "work")).toMatch(/^422 “work” already has every commit/);
    expect(await propose("gone", "main")).toMatch(/^404/);
    // Starts from itself rather than from main, so there is no common commit to compare with.
    await repository.commit("alone", { "c.txt": "c\n" }, "alone");
    expect(await propose("alone", "main")).toMatch(/^422 .*no commit in common/);
    await repository.open("work");
    await ada.json(`/v1/core/repos/${repository.id}`, { archived: true }, "PATCH");
    expect(await repository.refusal("/pulls/1/merge", {})).toMatch(/^409 .*archived/);
    expect(await propose("work", "main")).toMatch(/^409 .*archived/);
  });

  test("are merged as they were looked at", async () => {
    const repository = await createWithPulls("seen", { work: { "b.txt": "good\n" } });
    await repository.open("work");
    const { source_commit } = await repository.get<{ source_commit: string }>("/pulls/1/diff");
    // Comes after the diff was read, so `source_commit` names what was seen and no longer what the
    // branch holds.
    await repository.commit("work", { "b.txt": "evil\n" });
    const merge = { source_commit };
    expect(await repository.refusal("/pulls/1/merge", merge)).toBe(
      "409 This pull request has changed. Look at it again.",
    );
    merge.source_commit = await repository.git("rev-parse", "work");
    expect(await repository.send("/pulls/1/merge", merge)).toMatchObject({ state: "merged" });
  });

  test("aren't merged without what is pushed while they are merged", async () => {
    const repository = await createWithPulls("racing", { work: { "a.txt": lines({ 2: "work" }) } });
    // Both sides now differ from their common start in `a.txt`. Otherwise git would take the
    // changed side as it is, without running a merge driver.
    await repository.commit("main", { "a.txt": lines({ 18: "main" }) });
    await repository.commit("next", { "b.txt": "late\n" }, "work");
    await repository.open("work");
    // Git runs this program in the middle of the merge.
    const push = "git update-ref refs/heads/work refs/heads/next; git merge-file %A %O %B";
    // Set after the pull request was opened, so that no trial merge at that point can set off the
    // push. The driver moves `work` to `next` and then merges the file in the usual way, so the
    // merge itself succeeds and just the branch has changed.
    await repository.git("config", "merge.push.driver", push);
    const folder = cloud.services.git.folderOf(repository.id);
    mkdirSync(path.join(folder, "info"), { recursive: true });
    writeFileSync(path.join(folder, "info/attributes"), "*.txt merge=push\n");
    expect(await repository.refusal("/pulls/1/merge", {})).toMatch(/^409 .*just changed/);
    // `work` is at `next` already, so the driver's push changes nothing this time, and the late
    // file comes along.
    expect(await repository.send("/pulls/1/merge", {})).toMatchObject({ state: "merged" });
    expect(await repository.git("show", "main:b.txt")).toBe("late");
  });

  test("keep the conversation about them", async () => {
    const repository = await createWithPulls("talk", { work: { "b.txt": "b\n" } });
    await repository.open("work");
    const written = await repository.send("/pulls/1/comments", { body: " Why? ", path: "b.txt", line: 1 });
    expect(written).toMatchObject({ body: "Why?", path: "b.txt", line: 1, author_kind: "person" });
    expect(await repository.get("/pulls/1/comments")).toEqual([written]);
  });

  test("tell those who have a part in them what others did, as long as they may see it", async () => {
    const repository = await createWithPulls("told", { work: { "b.txt": "b\n" } });
    const { number } = await repository.open("work");
    const pull = `/v1/core/repos/${repository.id}/pulls/${number}`;
    await repository.send("", { visibility: "internal" }, "PATCH");
    await bob.json(`${pull}/comments`, { body: "Why?" });
    await ada.json(`${pull}/comments`, { body: "It was missing." });
    await bob.json(`${pull}/close`, {});
    // Ada and Bob have notices from other tests too; the repository's id in the link picks out
    // those of this one.
    const noticesOf = async (who: TestAccount) =>
      (await who.json<{ items: { title: string; link: string }[] }>("/v1/notifications")).items
        .filter(({ link }) => link?.includes(repository.id))
        .map(({ title }) => title);
    const toldWhileOpen = await noticesOf(bob);
    await repository.send("", { visibility: "private" }, "PATCH");
    // Done while Bob can't see the repository. Once it is open to him again, his list equals the
    // earlier one: the old notice was hidden, and none was made for this step.
    await ada.json(`${pull}/reopen`, {});
    expect(await noticesOf(ada)).toEqual(["Bob closed “From work”", "Bob commented on “From work”"]);
    expect(toldWhileOpen).toEqual(["Ada commented on “From work”"]);
    expect(await noticesOf(bob), "and what they say is closed with it").toEqual([]);
    await repository.send("", { visibility: "internal" }, "PATCH");
    expect(await noticesOf(bob), "nor were there others meanwhile").toEqual(toldWhileOpen);
  });
});
