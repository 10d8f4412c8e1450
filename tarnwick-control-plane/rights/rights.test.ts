/*
 * Checks roles and item sharing on one running cloud: Ada owns a workspace, Bob is a member of it,
 * and Eve has signed up on her own. Role changes go through the dashboard's form and are read back
 * with `can`, while items are added and shared straight in the database. Readability is asked in
 * two ways, by the SQL of `READABLE_ITEMS` and item by item with `levelOf`, and both must agree.
 * The tests share one database and leave items behind, so ids must not repeat and the order of the
 * tests matters.
 */
import { expect, test } from "vitest";
import { dice, RUN_SEED, SEEDED } from "../../system/testing/dice.ts";
import type { Account } from "../accounts/accounts.ts";
import { startTeam } from "../testing/team.ts";
import {
  addItem,
  inheritItems,
  type Level,
  levelOf,
  listItems,
  READABLE_ITEMS,
  removeItem,
  shareItem,
} from "./items.ts";
import { can, type Role } from "./roles.ts";

const { cloud, ada: owner, bob: member } = await startTeam("Ada", "Bob");
/**
 * `can` takes the account's own role from these objects but the given roles from the database, so
 * they stay usable after roles change.
 */
const [ada, bob] = [owner.account, member.account];
const { account: eve } = await cloud.signUp("Eve");

test("the owner may everything and gives roles to members, which they can't do themselves", async () => {
  const { db } = cloud.services;
  const rights = (account: Account) =>
    (["manager", "hr", "finance"] satisfies Role[]).filter((role) => can(db, account, role));
  expect([rights(ada), rights(bob)]).toEqual([["manager", "hr", "finance"], []]);
  expect((await member.page("/dashboard/roles", { hr: bob.id })).status).toBe(403);
  // Eve's id is slipped in from another workspace, and the form must not give her anything.
  await owner.page("/dashboard/roles", { hr: bob.id, finance: eve.id });
  // Eve owns her own workspace, so `can` would say yes to everything. As a "member" she has only
  // what the table holds for her.
  expect([rights(bob), rights({ ...eve, role: "member" })]).toEqual([["hr"], []]);
  expect(await (await owner.page("/dashboard")).text()).toMatch(/name="hr"[^>]*checked/);
  // The form holds the whole state: leaving out `hr` takes that role from Bob again.
  await owner.page("/dashboard/roles", { manager: bob.id });
  expect(rights(bob)).toEqual(["manager"]);
});

test("items take on what is shared of their folders, and a query finds the same as the single question", () => {
  const { db } = cloud.services;
  addItem(db, { id: "top", owner: ada });
  addItem(db, { id: "inner", owner: ada, parentId: "top" });
  addItem(db, { id: "doc", owner: ada, parentId: "inner" });
  addItem(db, { id: "bobs", owner: bob });
  const levels = (account: Account) => {
    const { sql, values } = READABLE_ITEMS(account);
    // This searches the whole table, while `all` knows four ids. A readable item from another test
    // would break the comparison, so this test comes before the others that add items.
    const readable = db.all<{ id: string }>(`SELECT id FROM items WHERE id IN (${sql})`, ...values);
    const all = ["top", "inner", "doc", "bobs"].map((id) => [id, levelOf(db, account, id)] as const);
    const open = all.filter(([, level]) => level !== null);
    expect(readable.map(({ id }) => id).sort()).toEqual(open.map(([id]) => id).sort());
    return Object.fromEntries(open) as Record<string, Level>;
  };
  expect(levels(bob)).toEqual({ bobs: "owner" });
  shareItem(db, "inner", bob.id, "viewer");
  expect(levels(bob)).toEqual({ bobs: "owner", inner: "viewer", doc: "viewer" });
  // Bob now has "viewer" on `inner` and "editor" by way of `top`; the higher level wins.
  shareItem(db, "top", "workspace", "editor");
  expect(levels(bob)).toEqual({ bobs: "owner", top: "editor", inner: "editor", doc: "editor" });
  expect(levels(eve)).toEqual({});
  expect(() => shareItem(db, "top", eve.id, "viewer")).toThrow(/same workspace/);

  // Null takes back only the share with the workspace. Bob's own share on `inner` is a separate
  // one and stays.
  shareItem(db, "top", "workspace", null);
  expect(levels(bob)).toEqual({ bobs: "owner", inner: "viewer", doc: "viewer" });
  // Removing a folder takes everything below it along and returns all the ids.
  expect(removeItem(db, "top").sort()).toEqual(["doc", "inner", "top"]);
  expect(levels(bob)).toEqual({ bobs: "owner" });
});

test("what lies in a folder is its maker's only as long as the folder is open to them", () => {
  const { db } = cloud.services;
  addItem(db, { id: "papers", owner: ada });
  shareItem(db, "papers", bob.id, "editor");
  addItem(db, { id: "bobs folder", owner: bob, parentId: "papers" });
  addItem(db, { id: "bobs page", owner: bob, parentId: "bobs folder" });
  const ids = ["bobs folder", "bobs page"];
  const levels = () => {
    const { sql, values } = READABLE_ITEMS(bob);
    const found = db.all<{ id: string }>(`SELECT id FROM items WHERE id IN (${sql})`, ...values);
    return ids.map((id) => [levelOf(db, bob, id), found.some((item) => item.id === id)]);
  };
  expect(levels()).toEqual(ids.map(() => ["owner", true]));
  // Bob made both items, yet loses them with the folder around them, while Ada owns them through
  // `papers`.
  shareItem(db, "papers", bob.id, null);
  expect(levels()).toEqual(ids.map(() => [null, false]));
  expect(ids.map((id) => levelOf(db, ada, id))).toEqual(["owner", "owner"]);
  // A direct share opens the page again, but only as "viewer", and the folder between stays
  // closed.
  shareItem(db, "bobs page", bob.id, "viewer");
  expect(levels()).toEqual([
    [null, false],
    ["viewer", true],
  ]);
  // The page counts as top level for Bob because he can't open its folder.
  expect(listItems(db, bob, null)).toContainEqual({
    id: "bobs page",
    level: "viewer",
    isOwn: false,
    isForAll: false,
  });
});

test(`the top of Drive is what may be opened in no folder that may be ${SEEDED}`, () => {
  const { db } = cloud.services;
  const { below, pick } = dice(RUN_SEED);
  const ids: string[] = [];
  for (let at = 0; at < 300; at++) {
    const id = `random ${at}`;
    // Parents come from the items already added, so no circle can arise. In the first round there
    // is none to pick, and the item goes to the top.
    const parentId = below(3) ? (pick(ids) ?? null) : null;
    addItem(db, { id, owner: below(2) ? ada : bob, parentId });
    ids.push(id);
    if (below(4) === 0) shareItem(db, id, pick([ada.id, bob.id, "workspace"]) ?? "workspace", "viewer");
  }
  for (const who of [ada, bob]) {
    const { sql, values } = READABLE_ITEMS(who);
    // The subquery appears twice, so its values are passed twice as well.
    const top = db.all<{ id: string }>(
      `SELECT id FROM items WHERE id IN (${sql}) AND (parent_id IS NULL OR parent_id NOT IN (${sql}))`,
      ...values,
      ...values,
    );
    // Neither side is limited to the random items, so what earlier tests left behind is compared
    // too.
    const listed = listItems(db, who, null).map(({ id }) => id);
    expect(listed.sort()).toEqual(top.map(({ id }) => id).sort());
  }
});

test("what somebody has left behind is looked after, also in a folder that was theirs alone", () => {
  const { db } = cloud.services;
  addItem(db, { id: "private", owner: bob });
  addItem(db, { id: "shown", owner: bob, parentId: "private" });
  addItem(db, { id: "hidden", owner: bob, parentId: "private" });
  shareItem(db, "shown", ada.id, "viewer");
  // Ada takes over only what she could already open: `shown` becomes hers, while `private` and
  // `hidden` stay closed to her.
  inheritItems(db, bob.id, ada);
  expect(["private", "shown", "hidden"].map((id) => levelOf(db, ada, id))).toEqual([null, "owner", null]);
});
