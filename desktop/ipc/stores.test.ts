/** What the shell keeps on disk survives crashes and damaged files. */
import { spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import type { StoredSession, StoredText } from "../../src/lib/storedSessions.ts";
import { createClosedKeychain, createFakeKeychain } from "../../system/testing/fakeKeychain.ts";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { createFakeHost } from "../testing/fakePlatform.ts";
import { registerMailIpc } from "./mail.ts";
import { registerSecretIpc } from "./secrets.ts";
import { registerSessionIpc } from "./sessions.ts";

/**
 * Each call registers the handlers anew on its own fake host, so opening the same folder twice
 * acts like a restart: only what lies on disk carries over. A keychain can be passed to see how
 * stored values fare under another one.
 */
function openStores(userData = tempFolder(), keychain = createFakeKeychain()) {
  const host = createFakeHost({ userData });
  host.platform.safeStorage = keychain;
  registerSessionIpc(host.platform);
  registerSecretIpc(host.platform);
  registerMailIpc(host.platform);
  const call = (channel: string, ...args: unknown[]) => host.invoke(null, channel, ...args);
  // Lists first and then reads each session by its listed id. The texts are sorted because the
  // list follows the folder's order, which the tests can't rely on.
  const listTexts = async () => {
    const listed = (await call("sessions:list")) as StoredSession[];
    const texts = listed.map(async ({ id }) => ((await call("sessions:read", id)) as StoredText).text);
    return (await Promise.all(texts)).sort();
  };
  return { userData, call, listTexts };
}

const NO_KEYCHAIN = createClosedKeychain();

describe("a shell killed while writing", () => {
  /** Answers the last number that the child reported as stored, by folder. */
  async function writeUntilKilled(first: number, folders: string[]): Promise<Map<string, number>> {
    const writer = path.join(import.meta.dirname, "../testing/storeWriter.ts");
    const child = spawn(process.execPath, [writer, String(first), ...folders], { env: {} });
    let output = "";
    const reported = new Promise((resolve) => {
      child.stdout.on("data", (text) => {
        output += text;
        resolve(null);
      });
    });
    const closed = new Promise((resolve) => child.once("close", resolve));
    // Waiting for the first output gives the child time to start and store something. The race
    // with its end keeps the test from hanging when the child dies without a word.
    await Promise.race([reported, closed]);
    // A pause of 0 to 39 ms lets the kill hit a different moment of the writing each time.
    await pause(randomInt(40));
    child.kill("SIGKILL");
    // Once the child has closed, its output has fully arrived and it writes no more, so the
    // folders can be looked at.
    await closed;
    const lines = output.trim().split("\n");
    // Later lines overwrite earlier ones of the same folder: "f 3" and then "f 4" leave 4 for f.
    // Without any output the only key is the empty string, which matches no folder.
    return new Map(
      lines.map((line) => line.split(" ")).map(([folder = "", number]) => [folder, Number(number)]),
    );
  }

  it("leaves the old or the new content, a hundred times", async () => {
    const accounts = Array.from({ length: 200 }, (_, index) => ({
      id: `${index}`,
      email: `${index}@example.com`,
    }));
    const folders = Array.from({ length: 10 }, () => tempFolder());
    for (const folder of folders)
      writeFileSync(path.join(folder, "mail-accounts.json"), JSON.stringify(accounts));

    // Ten rounds, starting at 1, 1001 and so on up to 9001, over ten folders make the hundred
    // checks. The folders are kept between rounds, so each round writes over what the one before
    // left.
    for (let first = 1; first <= 10_000; first += 1000) {
      const reported = await writeUntilKilled(first, folders);
      for (const folder of folders) {
        const { call, listTexts } = openStores(folder);
        const [session] = await listTexts();
        const last = reported.get(folder);
        // A folder without a report may still hold nothing, or what the round before left.
        const secret = Number(await call("secret:get", "NUMBER"));
        if (session) {
          const { number, end } = JSON.parse(session);
          // The text carries its number in two places. A torn text would fail to parse, and a mix
          // of two texts would show different numbers.
          expect(end).toBe(number);
          // The kill may fall between storing a number and reporting it, so after a report of 7
          // both 7 and 8 are right. A 6 would mean that a reported write was lost.
          if (last) expect([last, last + 1]).toContain(number);
        }
        if (last) expect([last, last + 1]).toContain(secret);
        // A damaged accounts file would read as an empty list, so the full length shows that the
        // file is whole.
        expect(await call("mail:accounts")).toHaveLength(accounts.length);
      }
    }
    // What the killed writes left behind goes with the next one.
    const [folder = ""] = folders;
    expect(await openStores(folder).call("sessions:write", "1", "{}")).toBe(true);
    expect(readdirSync(path.join(folder, "sessions"))).toEqual(["1.json"]);
  });
});

describe("session files", () => {
  it("keep one text for each id and skip what isn't theirs", async () => {
    const { userData, call, listTexts } = openStores();
    expect(await listTexts()).toEqual([]);
    // Removing fails here because the session file itself must exist, unlike its notes and log.
    expect(await call("sessions:remove", "agent-1")).toBe(false);
    // These ids are refused because, once unfit characters are dropped, nothing is left or the
    // name starts with a dot.
    for (const id of ["..", ".hidden", "///", ""]) expect(await call("sessions:write", id, "{}")).toBe(false);
    expect(await call("sessions:write", "agent-1", 5)).toBe(false);

    // The last of several writes in flight wins, also under another spelling of the same file name.
    const texts = Array.from({ length: 20 }, (_, index) => "größe ".repeat(20_000 - index * 900) + index);
    // Both spellings lose their odd character and become a1.json, so all twenty writes must share
    // one queue.
    await Promise.all(texts.map((text, index) => call("sessions:write", index % 2 ? "a/1" : "a 1", text)));
    // A window that is loaded anew asks while the old page's last write is under way.
    const write = call("sessions:write", "agent-1", "{}");
    expect(await call("sessions:list")).toHaveLength(2);
    expect(await write).toBe(true);
    writeFileSync(path.join(userData, "sessions", "notes.txt"), "no session");
    expect(readdirSync(path.join(userData, "sessions")).sort()).toEqual([
      "a1.json",
      "agent-1.json",
      "notes.txt",
    ]);
    expect(await listTexts()).toEqual([texts.at(-1), "{}"].sort());
    // As file managers and sync programs name their copies.
    writeFileSync(path.join(userData, "sessions", "agent-2 (1).json"), "{ }");
    expect(await listTexts()).toContain("{ }");
    // This works only because the list before it noted the file's true name. Made from the id
    // alone, the name would be agent-21.json.
    expect(await call("sessions:remove", "agent-2 (1)")).toBe(true);

    expect(await call("sessions:remove", "agent-1")).toBe(true);
    expect(await listTexts()).toEqual([texts.at(-1)]);
  });

  it("are listed by the head that fits them, and found by what was said in them", async () => {
    const { userData, call } = openStores();
    // With words, one of the pieces sent ahead belongs to them; without, none does.
    const notes = (head: string, words?: string) => ({ head, words, wordPieces: words && 1 });
    // Of the two pieces the first goes before the words and the second before the text, so the
    // stored session is "{}" and the words start with "Said before. ".
    const write = async (id: string, words: string) => {
      await call("sessions:writePiece", id, 0, "Said before. ");
      await call("sessions:writePiece", id, 1, "{");
      return call("sessions:write", id, "}", 2, notes(`head of ${id}`, words));
    };
    expect([await write("a", "The Größe of a zebra"), await write("b", "a horse")]).toEqual([true, true]);
    // A head without words keeps the words already noted. The append to b brings no notes at all,
    // so its head no longer fits the files and is listed as null.
    await call("sessions:append", "a", "more", notes("newer head"));
    await call("sessions:append", "b", "more");
    expect(await call("sessions:list")).toEqual([
      { id: "a", head: "newer head" },
      { id: "b", head: null },
    ]);
    const { stamp } = (await call("sessions:read", "b")) as StoredText;
    // This append changes the log and so makes the stamp just read an old one; the note that
    // follows must then store nothing.
    await call("sessions:append", "b", "and more");
    await call("sessions:note", "b", stamp, notes("too late"));
    // The head of b is already out of date, so a new one is not taken: its words would lack what
    // was appended in between.
    await call("sessions:append", "b", "still more", notes("with the words of before"));
    expect(await call("sessions:list")).toContainEqual({ id: "b", head: null });

    // Words are matched in lower case, but the snippet keeps the text's own case. In a, "größe"
    // stands at 17, less than 40 from the start, so the snippet begins at 0 without an ellipsis.
    // Session b is still found by its older words although its head is null.
    expect(await call("sessions:find", ["größe", "before", "none"])).toEqual([
      { id: "a", words: ["größe", "before"], snippet: "Said before. The Größe of a zebra" },
      { id: "b", words: ["before"], snippet: "Said before. a horse" },
    ]);
    await call("sessions:remove", "a");
    // As an earlier version does it.
    rmSync(path.join(userData, "sessions", "b.json"));
    // Listing drops the notes of b, whose session file is gone; those of a went with its removal.
    await call("sessions:list");
    expect(readdirSync(path.join(userData, "session-notes"))).toEqual([]);
  });
});

describe("secrets", () => {
  it("are kept encrypted by name", async () => {
    const { userData, call } = openStores();
    const names = ["GITHUB_TOKEN", "__proto__", "other"];
    // The three are set at once, so none of the updates may overwrite another's entry.
    expect(await Promise.all(names.map((name) => call("secret:set", name, `old ${name}`)))).toEqual([
      true,
      true,
      true,
    ]);
    expect(await call("secret:set", "GITHUB_TOKEN", "größe")).toBe(true);
    // The order is that of the first setting: a new value for GITHUB_TOKEN doesn't move it to the
    // end.
    expect(await call("secret:list")).toEqual(names);
    expect(await call("secret:get", "GITHUB_TOKEN")).toBe("größe");
    expect(await call("secret:get", "__proto__")).toBe("old __proto__");
    expect(await call("secret:get", "toString")).toBeNull();
    for (const bad of [
      ["", "x"],
      [undefined, "x"],
      ["x", 5],
    ])
      expect(await call("secret:set", ...bad)).toBe(false);
    expect(await call("secret:delete", "other")).toBe(true);
    expect(await call("secret:delete", "never there")).toBe(true);
    expect(await call("secret:list")).toEqual(["GITHUB_TOKEN", "__proto__"]);

    const file = path.join(userData, "secrets.json");
    expect(readFileSync(file, "utf8")).not.toMatch(/größe|old/);
    // The mask drops the file type bits, leaving the permissions: reading and writing for the
    // owner alone.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    // Another keychain can't decrypt the entry, which gives null and no error.
    expect(await openStores(userData, createFakeKeychain(2)).call("secret:get", "GITHUB_TOKEN")).toBeNull();
  });

  it("can't be stored or read without a keychain, only listed", async () => {
    const { userData, call } = openStores();
    await call("secret:set", "KEY", "value");
    const without = openStores(userData, NO_KEYCHAIN);
    expect(await without.call("secret:set", "NEW", "value")).toBe(false);
    expect(await without.call("secret:get", "KEY")).toBeNull();
    // Names are stored in the clear, so listing them needs no decryption.
    expect(await without.call("secret:list")).toEqual(["KEY"]);
    const locked = openStores(userData, createClosedKeychain(true));
    // A locked keychain is the one failure that reaches the caller as an error; the others just
    // answer false.
    await expect(locked.call("secret:set", "NEW", "value")).rejects.toThrow("locked");
  });
});

// Each row gives the file, the channel that reads it and a call that makes the store write it.
it.each([
  ["secrets.json", "secret:list", (call: (...args: string[]) => unknown) => call("secret:set", "NEW", "x")],
  [
    "mail-accounts.json",
    "mail:accounts",
    (call: (...args: string[]) => unknown) => call("mail:remove", "unknown"),
  ],
])("a damaged %s is moved aside before the next write", async (name, list, write) => {
  const { userData, call } = openStores();
  // Cut off in the middle of a string, this is no valid JSON.
  const torn = '{"KEY": "bG9z';
  writeFileSync(path.join(userData, name), torn);
  expect(await call(list)).toEqual([]);
  // Reading alone leaves the damaged file where it is; only the write below moves it.
  expect(readdirSync(userData)).toEqual([name]);
  await write(call as (...args: string[]) => unknown);
  const aside = readdirSync(userData).find((file) => file.startsWith(`${name}.corrupt-`));
  // The moved file must hold the damaged text unchanged, so that nothing in it is lost.
  expect(readFileSync(path.join(userData, aside ?? ""), "utf8")).toBe(torn);
  expect(JSON.parse(readFileSync(path.join(userData, name), "utf8"))).toBeTypeOf("object");
});
