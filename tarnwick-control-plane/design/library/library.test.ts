/*
 * Runs the design library against one control plane with a team, Ada and Bob, and with Eve, who
 * signs up on her own. Some steps call the services directly and others go through the HTTP
 * routes, so both the stored rows and the answers are checked. The tests share the database: what
 * one leaves behind is there for the next, and exact lists depend on that.
 */
import { expect, test } from "vitest";
import type { BrandKit } from "../../../src/lib/design/records.ts";
import { addItem, removeItem, shareItem } from "../../rights/items.ts";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import { showFiles } from "../shownFiles.ts";
import { addAsset, deleteAsset, removeUnshown } from "./assets.ts";
import { defaultKit } from "./brandKits.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");
const eve = await cloud.signUp("Eve");

/**
 * The file is private and holds plain text, as nothing here decodes it. The result carries two
 * ids: `id` is the asset's, `file_id` the stored file's.
 */
async function makeAsset(who: TestAccount) {
  const file = { name: "a.txt", contentType: "text/plain", module: "design", visibility: "private" } as const;
  const { id } = await cloud.services.files.store(who.account, file, Buffer.from("text"));
  return addAsset(cloud.services.db, who.account, { file_id: id, size: "1x1" });
}
const reads = async (who: TestAccount, fileId: string) =>
  (await who.request(`/v1/files/${fileId}/download`)).ok;

test("teammates see the files of what is shared with them; a deleted one stays as long as it is shown", async () => {
  const { services } = cloud;
  const { id, file_id } = await makeAsset(ada);
  addItem(services.db, { id: "board", owner: ada.account });
  addItem(services.db, { id: "bobs", owner: bob.account });
  // Bob may not read Ada's file, so this row is stored as closed by him and opens nothing, not
  // even for readers of his own item.
  showFiles(services, bob.account, "bobs", [{ fileId: file_id, parts: ["a"] }]);
  // Ada may read the file, so this row is open. Bob still gets nothing until "board" is shared,
  // since he has no level on it yet.
  showFiles(services, ada.account, "board", [{ fileId: file_id, parts: ["a"] }]);
  expect(await reads(bob, file_id)).toBe(false);
  shareItem(services.db, "board", "workspace", "viewer");
  expect([await reads(bob, file_id), await reads(eve, file_id)]).toEqual([true, false]);

  // The asset leaves the list at once, but the open row of "board" still needs the file.
  deleteAsset(services, id);
  expect(await ada.json("/v1/design/assets")).toEqual({ assets: [] });
  expect(await reads(bob, file_id)).toBe(true);
  removeItem(services.db, "board");
  // Called directly instead of waiting for the hourly job. Bob's closed row still names the file,
  // so this also expects that such a row doesn't keep it.
  removeUnshown(services);
  expect(services.files.find(file_id)).toBeUndefined();
});

test("a picture on a board is shown as quickly, however full Drive is", async () => {
  const { services } = cloud;
  const { file_id } = await makeAsset(ada);
  addItem(services.db, { id: "poster", owner: ada.account });
  shareItem(services.db, "poster", "workspace", "viewer");
  showFiles(services, ada.account, "poster", [{ fileId: file_id, parts: ["a"] }]);
  services.db.transaction(() => {
    // The items belong to Bob, who is also the reader below: a check that went through all he may
    // open would slow down with them.
    for (let n = 0; n < 20_000; n++) addItem(services.db, { id: `note ${n}`, owner: bob.account });
  });
  const before = process.threadCpuUsage();
  for (let n = 0; n < 200; n++) expect(services.files.isReadable(bob.account, file_id)).toBe(true);
  // CPU time of this thread comes in microseconds, so the limit is 500 ms for 200 checks, or 2.5
  // ms each. Time spent waiting doesn't count.
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(500);
});

test("an asset says whose it is, so that teammates are offered only what they may do", async () => {
  const { id } = await makeAsset(ada);
  await ada.json(`/v1/design/assets/${id}`, { visibility: "workspace" }, "PATCH");
  const list = (who: TestAccount) => who.json("/v1/design/assets?scope=workspace");
  // `toMatchObject` also compares the length of arrays, so the private asset from the test before
  // must not be listed.
  expect(await list(ada)).toMatchObject({ assets: [{ id, is_own: true }] });
  expect(await list(bob)).toMatchObject({ assets: [{ id, is_own: false }] });
});

test("there is one default kit at most, and only managers change kits", async () => {
  const kit = { name: "Acme", colors: ["#0b1f3a"], fonts: ["Inter"], voice: "calm", is_default: true };
  const first = await ada.json<BrandKit>("/v1/design/brand-kits", kit);
  expect(first.colors).toEqual(["#0B1F3A"]);
  const second = await ada.json<BrandKit>("/v1/design/brand-kits", { ...kit, name: "Zeta" });
  expect(defaultKit(cloud.services.db, bob.account)).toEqual(second);
  await ada.json(`/v1/design/brand-kits/${first.id}`, { is_default: true }, "PATCH");
  // `second` is out of date by now: it still says `is_default: true`, though the first kit has
  // taken that over.
  const { id: _, ...renamed } = { ...second, name: "Omega" };
  await ada.json(`/v1/design/brand-kits/${second.id}`, { voice: "Calm" }, "PATCH");
  // With `read`, only what differs from the opened form counts as a change. The name does; the old
  // "calm" and the old default don't, so "Calm" and the first kit's default stay.
  const joined = await ada.json(`/v1/design/brand-kits/${second.id}`, { ...renamed, read: second }, "PATCH");
  expect(joined, "saved from a form that was opened before").toMatchObject({ name: "Omega", voice: "Calm" });
  await ada.json(`/v1/design/brand-kits/${second.id}`, { name: second.name, voice: second.voice }, "PATCH");
  expect(await bob.json("/v1/design/brand-kits")).toMatchObject({
    can_edit: false,
    kits: [
      { name: "Acme", is_default: true },
      { name: "Zeta", is_default: false },
    ],
  });
  // The body is valid, so the refusal comes from the role and not from the schema.
  expect((await bob.request("/v1/design/brand-kits", kit)).status).toBe(403);
});
