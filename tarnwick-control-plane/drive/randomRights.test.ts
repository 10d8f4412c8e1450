/**
 * People share, unshare, delete, restore, leave and come back at random. What each of them may do must always be what
 * a plain tree says, in which deleted things stay where they lay.
 */
import { expect, test } from "vitest";
import { uploadToDrive } from "../testing/drive.ts";
import { startTeam } from "../testing/team.ts";
import { connectComputer, cookieOf, submit } from "../testing/visitor.ts";

const { cloud, ada, bob, cy } = await startTeam("Ada", "Bob", "Cy");

const LEVELS = ["none", "viewer", "editor", "owner"] as const;
type Level = (typeof LEVELS)[number];
/**
 * The highest of the levels by their place in `LEVELS`, which must therefore run from weakest to
 * strongest: "viewer" and "editor" are 1 and 2, so the answer is "editor".
 */
const most = (...levels: Level[]) =>
  LEVELS[Math.max(...levels.map((level) => LEVELS.indexOf(level)))] ?? "none";

interface Person {
  id: string;
  email: string;
  token: string;
  hasLeft: boolean;
}
/**
 * A node of the plain tree that the server is measured against. Deleted things stay in the list
 * with parent and shares, so their rights can still be worked out.
 */
interface Thing {
  id: string;
  /** Of a file, whose `id` is the stored version's. */
  item: string;
  isFolder: boolean;
  owner: Person;
  parent: Thing | null;
  /**
   * `by` is null when no giver's right carries the share any more; `endGiven` then leaves it
   * alone.
   */
  shares: Map<Person, { level: Level; by: Person | null }>;
  isForAll: boolean;
  isDeleted: boolean;
}

/**
 * Rights flow down from the folder around a thing and only add up. Owning counts only while that
 * folder still gives some right: Bob's file in Ada's folder is his as long as he may view the
 * folder, and falls to "none" once she unshares it, unless the file itself is shared with him. At
 * the top `around` is null, so owning counts at once.
 */
function levelOf(person: Person, { owner, parent, shares, isForAll }: Thing): Level {
  const around = parent && levelOf(person, parent);
  const own = owner === person && around !== "none" ? "owner" : "none";
  return most(around ?? "none", own, shares.get(person)?.level ?? "none", isForAll ? "editor" : "none");
}

/** What somebody gave others ends with their own right. */
function endGiven(things: Thing[]): void {
  for (const thing of things) {
    for (const [person, { by }] of thing.shares) {
      if (!by || levelOf(by, thing) === "owner") continue;
      thing.shares.delete(person);
      // A share taken away may have carried the right behind one on a thing already passed, so the
      // search starts over. Each new round follows a removal, so it comes to an end.
      endGiven(things);
    }
  }
}

/** Top down: what lies in a folder is looked after with it. */
function inherit(things: Thing[], leaver: Person, heir: Person): void {
  // This comes before any owner changes: what the leaver gave stays, though the leaver no longer
  // owns the things, because `endGiven` skips shares without a giver.
  for (const { shares } of things)
    for (const share of shares.values()) if (share.by === leaver) share.by = null;
  // Things are listed in the order they were made, parents before children. A folder handed over
  // here thus already makes the heir an owner of what lies in it, and the next line skips that.
  for (const thing of things) {
    const level = levelOf(heir, thing);
    // What the heir can't see at all isn't inherited.
    if (thing.owner !== leaver || level === "none" || level === "owner") continue;
    if (thing.parent) {
      let top = thing;
      while (top.parent) top = top.parent;
      // Inside a folder the owner stays, and the heir gets an owner's share instead, but only if
      // the outermost folder is the leaver's. Example: Bob's private folder holds a file that Ada
      // may view. The folder stays Bob's, and Ada becomes an owner of the file alone.
      if (top.owner === leaver) thing.shares.set(heir, { level: "owner", by: null });
      continue;
    }
    thing.owner = heir;
    thing.shares.delete(heir);
    // Keeps the leaver a right for the day they come back.
    thing.shares.set(leaver, { level: "editor", by: null });
  }
}

/**
 * A generator with a fixed seed, so a failing run makes the same choices again. `>>> 0` keeps the
 * state between 0 and 2 ** 32 - 1, so the result stays below 1 and `pick` never reaches past the
 * end of a list.
 */
const randomFrom = (seed: number) => () => {
  seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
  return seed / 2 ** 32;
};

/**
 * A body makes it a POST unless a method is named; even `{}` counts as one. `json` is null for any
 * refused request, which `check` relies on for folders.
 */
const ask = async ({ token }: Person, path: string, body?: object, method = body ? "POST" : "GET") => {
  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  const reply = await fetch(cloud.url + path, { method, headers, body: body ? JSON.stringify(body) : null });
  const text = await reply.text();
  return { status: reply.status, json: reply.ok && text ? JSON.parse(text) : null, text };
};

const people = [ada, bob, cy].map(
  ({ account, apiToken }): Person => ({
    id: account.id,
    email: account.email,
    token: apiToken,
    hasLeft: false,
  }),
);
const [boss] = people as [Person];

async function comeBack(person: Person): Promise<void> {
  // Access has to be given back before signing in can work, and the new token takes the place of
  // the one from before.
  await ada.page("/dashboard/restore-access", { person: person.id });
  const form = { email: person.email, password: "correct horse" };
  const cookie = cookieOf(await submit(cloud.url, "/auth/sign-in", form));
  person.token = (await connectComputer(cloud.url, cookie)).api_token;
  person.hasLeft = false;
}

/**
 * `SEEDS=7,12` in the environment runs those two seeds instead of the usual ones.
 */
const SEEDS = process.env.SEEDS ? process.env.SEEDS.split(",").map(Number) : [1, 2, 45, 4507, 90008];
test.each(SEEDS)(
  "whatever happens, rights are those of the tree (seed %i)",
  async (seed) => {
    const random = randomFrom(seed);
    const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
    const things: Thing[] = [];
    const log: string[] = [];
    const nameOf = (thing: Thing | null) => (thing ? `#${things.indexOf(thing)}` : "the top");
    const inside = (thing: Thing): Thing[] => [
      thing,
      ...things.filter(({ parent }) => parent === thing).flatMap(inside),
    ];

    const step = async (): Promise<void> => {
      const here = people.filter(({ hasLeft }) => !hasLeft);
      const who = pick(here) as Person;
      const name = who.email.split("@")[0];
      const there = things.filter(({ isDeleted }) => !isDeleted);
      // True if the person's level is at least the needed one: a viewer asked for "editor" gets
      // "editor" as the higher of the two, which isn't their own level, so false.
      const may = (needed: Level) => (thing: Thing) =>
        most(levelOf(who, thing), needed) === levelOf(who, thing);
      const chance = random();
      if (chance < 0.3) {
        // Null stands for the top, so there is a choice even when no folder may be written to.
        const parent =
          pick([null, ...there.filter((thing) => thing.isFolder && may("editor")(thing))]) ?? null;
        const isFolder = random() < 0.5;
        // Only things at the top are ever opened to the whole workspace.
        const isForAll = !parent && random() < 0.2;
        const visibility = isForAll ? "workspace" : "private";
        const thing = { isFolder, owner: who, parent, shares: new Map(), isForAll, isDeleted: false };
        if (isFolder) {
          const body = { name: "f", parent_id: parent?.id ?? null, visibility };
          const { id } = (await ask(who, "/v1/drive/folders", body)).json;
          things.push({ ...thing, id, item: id });
        } else {
          const json = async (path: string, body?: unknown, method?: string) =>
            (await ask(who, path, body as object, method)).json;
          const place = parent ? { folder_id: parent.id } : { visibility };
          const { id, doc_id } = await uploadToDrive({ json }, { name: "a", ...place }, "text");
          things.push({ ...thing, id, item: doc_id });
        }
        log.push(
          `${name} makes ${nameOf(things.at(-1) ?? null)} ${isFolder ? "folder" : "file"} in ${nameOf(parent)} ${visibility}`,
        );
      } else if (chance < 0.6) {
        const thing = pick(there);
        const other = pick(here.filter((one) => one !== who));
        if (!thing || !other) return;
        const level = pick(["none", "viewer", "editor"] as const) ?? "none";
        log.push(`${name} gives ${other.email} ${level} on ${nameOf(thing)}`);
        const target = thing.isFolder ? { folder_id: thing.id } : { doc_id: thing.item };
        const { status } =
          level === "none"
            ? await ask(who, `/v1/drive/shares/${thing.item}.${other.id}`, undefined, "DELETE")
            : await ask(who, "/v1/drive/shares", { ...target, email: other.email, role: level });
        // The server has to accept exactly when the tree calls this person an owner. The log is
        // the message, so a failure shows every action that led to it.
        expect(status < 300, log.join("\n")).toBe(may("owner")(thing));
        if (status >= 300) return;
        if (level === "none") thing.shares.delete(other);
        else thing.shares.set(other, { level, by: who });
        // Lowering or ending a share can end the right of somebody who had passed the thing on.
        endGiven(things);
      } else if (chance < 0.75) {
        const thing = pick(there);
        if (!thing) return;
        log.push(`${name} deletes ${nameOf(thing)}`);
        const path = thing.isFolder ? `/v1/drive/folders/${thing.id}` : `/v1/drive/files/${thing.id}`;
        const { status } = await ask(who, path, undefined, "DELETE");
        expect(status < 300, log.join("\n")).toBe(may("owner")(thing));
        if (status < 300) for (const one of inside(thing)) one.isDeleted = true;
      } else if (chance < 0.92) {
        // Only files are restored by themselves; deleted folders return with a file that lay in
        // them.
        const thing = pick(things.filter(({ isDeleted, isFolder }) => isDeleted && !isFolder));
        if (!thing) return;
        log.push(`${name} restores ${nameOf(thing)}`);
        const { status } = await ask(who, `/v1/drive/trash/${thing.item}/restore`, {});
        expect(status < 300, log.join("\n")).toBe(may("owner")(thing));
        // The folders above come back too, but not what else lay in them.
        if (status < 300) for (let up: Thing | null = thing; up; up = up.parent) up.isDeleted = false;
      } else {
        // Ada, the first, never leaves: she ends and restores the access of the others and is the
        // heir.
        const person = pick(people.slice(1)) as Person;
        log.push(`${person.email} ${person.hasLeft ? "comes back" : "leaves"}`);
        if (person.hasLeft) return comeBack(person);
        await ada.page("/dashboard/end-access", { person: person.id });
        person.hasLeft = true;
        // Deleted things are handed over as well, so `things` goes in unfiltered.
        inherit(things, person, boss);
      }
    };

    const check = async () => {
      for (const person of people.filter(({ hasLeft }) => !hasLeft)) {
        const { files } = (await ask(person, "/v1/drive/trash")).json;
        const trash = files.map(({ id }: { id: string }) => id);
        for (const thing of things) {
          const { id, item, isFolder, isDeleted } = thing;
          const level = levelOf(person, thing);
          const what = () => `${log.join("\n")}\n${person.email} and ${nameOf(thing)}`;
          if (isFolder) {
            const { json } = await ask(person, `/v1/drive?folder_id=${id}`);
            // A refused folder has no `json` and reads as "none".
            expect(json?.folder.access ?? "none", what()).toBe(isDeleted ? "none" : level);
          } else {
            const { status } = await ask(person, `/v1/files/${id}/download`);
            // No right and deleted look the same from outside: both are 404.
            expect(status, what()).toBe(isDeleted || level === "none" ? 404 : 200);
            expect(trash.includes(item), `${what()} in the trash`).toBe(isDeleted && level === "owner");
          }
        }
      }
    };

    for (let n = 0; n < 60; n++) {
      await step();
      // Checking after each step means that the last line of the log names the action that broke
      // the rights.
      await check();
    }
    // The next seed uses the same people and server, so everybody must be back with a working
    // token.
    for (const person of people) if (person.hasLeft) await comeBack(person);
  },
  120_000,
);
