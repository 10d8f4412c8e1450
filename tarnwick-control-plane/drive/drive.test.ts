/*
 * Tests Drive over HTTP with real uploads and downloads: folders and their inherited access,
 * versions, trash, shares, links and the quota, and how documents and boards touch on them. All
 * tests use one control plane and the same accounts of Ada and Bob, so files and folders from
 * earlier tests are still there, and some of the sums count on that. Where time has to pass or
 * thousands of files are needed, a test writes to the database directly. Two tests limit the
 * processor time that listing a folder and reading the usage may take.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { cpuTime } from "../../system/testing/cpuTime.ts";
import { readItemText } from "../documents/readableText.ts";
import type { UploadTicket } from "../files/fileStore.ts";
import { type DriveFile, sendFile, updateWith, uploadToDrive } from "../testing/drive.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { readUsage } from "./usage.ts";

const KB = 1024;
let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
beforeAll(async () => {
  // The quota is given in gigabytes, so 100 KB is written as 102,400 / 1024³. The quota test needs
  // it this small; what the other tests upload has to fit in as well.
  cloud = await startTestControlPlane({ drive_gb: (100 * KB) / KB ** 3 });
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
});
afterAll(() => cloud.close());

/**
 * `folder` is there when a folder is opened, not for a view. `path` holds only the folders that
 * the person may see.
 */
interface Listing {
  folder?: { access: string };
  path: { name: string }[];
  folders: { id: string; name: string; access: string; visibility: string }[];
  docs: { id: string; title: string; access: string }[];
  files: (DriveFile & { access: string })[];
}
const list = (who: TestAccount, place: string) => who.json<Listing>(`/v1/drive?${place}`);
/** Names with what the person may do: "Plans: owner". */
const namesIn = async (who: TestAccount, place: string) => {
  // Sorted, so that expectations don't depend on the order of the listing. The sort goes by
  // character code, which puts "Inner" before "a.txt".
  const { folders, docs, files } = await list(who, place);
  return [
    ...[...folders, ...files].map(({ name, access }) => `${name}: ${access}`),
    ...docs.map(({ title, access }) => `${title}: ${access}`),
  ].sort();
};
const newFolder = async (who: TestAccount, body: object) =>
  (await who.json<{ id: string }>("/v1/drive/folders", body)).id;
const newDoc = async (who: TestAccount, body: object) =>
  (await who.json<{ id: string }>("/v1/docs", body)).id;
const remove = (who: TestAccount, path: string) => who.request(path, undefined, "DELETE");
/**
 * Takes two steps: the signed-in person asks for an address, and a plain `fetch` without their
 * session reads it.
 */
const contentOf = async (who: TestAccount, id: string) => {
  const { url } = await who.json<{ url: string }>(`/v1/files/${id}/download`);
  return (await fetch(url)).text();
};
const detailOf = async (reply: Response) => ((await reply.json()) as { detail: string }).detail;

test("views show what is one's own, everybody's and shared; access comes down from folders", async () => {
  const plans = await newFolder(ada, { name: "Plans" });
  const inner = await newFolder(ada, { name: "Inner", parent_id: plans });
  await newDoc(ada, { title: "Budget", folder_id: inner });
  const notes = await newDoc(ada, { title: "Notes" });
  const handbook = await newFolder(ada, { name: "Handbook", visibility: "workspace" });
  await newDoc(bob, { title: "Holidays", folder_id: handbook });

  // Only the top level shows: "Inner" and "Budget" lie deeper, and "Handbook" belongs to the
  // workspace view.
  expect(await namesIn(ada, "view=mine")).toEqual(["Notes: owner", "Plans: owner"]);
  expect(await namesIn(bob, "view=mine")).toEqual([]);
  expect(await namesIn(bob, "view=workspace")).toEqual(["Handbook: editor"]);
  // Bob wrote "Holidays", yet Ada is its owner here, because access comes down from her folder.
  expect(await namesIn(ada, `folder_id=${handbook}`)).toEqual(["Holidays: owner"]);
  // A folder that Bob may not see answers 404, as if it didn't exist.
  expect((await bob.request(`/v1/drive?folder_id=${inner}`)).status).toBe(404);

  const share = (body: object) => ada.request("/v1/drive/shares", { role: "viewer", ...body });
  expect(await detailOf(await share({ doc_id: notes, email: "eve@example.com" }))).toMatch(/Invite them/);
  // Capitals and the trailing space must not matter: the share has to reach Bob's account all the
  // same.
  await share({ doc_id: notes, email: "BOB@example.com ", role: "editor" });
  await share({ folder_id: inner, email: "bob@example.com" });
  expect(await namesIn(bob, "view=shared")).toEqual(["Inner: viewer", "Notes: editor"]);
  const opened = await list(bob, `folder_id=${inner}`);
  // The path begins at "Inner". The name of "Plans" above it isn't shown to Bob, who has no share
  // there.
  expect([opened.folder?.access, opened.path.map(({ name }) => name)]).toEqual(["viewer", ["Inner"]]);
  for (const [path, body] of [
    ["/v1/docs", { title: "x", folder_id: inner }],
    ["/v1/drive/folders", { name: "x", parent_id: inner }],
    ["/v1/drive/files", { name: "x", size_bytes: 1, folder_id: inner }],
  ] as const) {
    // Bob can see this folder by now, so the refusal is a 403, unlike the 404 above.
    expect((await bob.request(path, body)).status, path).toBe(403);
  }

  const { shares } = await ada.json<{ shares: { id: string; role: string }[] }>(
    `/v1/drive/shares?folder_id=${inner}`,
  );
  expect(shares).toMatchObject([{ email: "bob@example.com", name: "Bob", role: "viewer" }]);
  await remove(ada, `/v1/drive/shares/${shares[0]?.id}`);
  // Ending the share of the folder leaves the one for the document "Notes" untouched.
  expect(await namesIn(bob, "view=shared")).toEqual(["Notes: editor"]);
});

test("a file keeps its versions; the latest one that passed the check counts", async () => {
  const first = await uploadToDrive(ada, { name: "plan.txt" }, "one");
  const second = await uploadToDrive(ada, { replaces: first.id }, "two");
  expect(second).toMatchObject({ name: "plan.txt", version_no: 2, doc_id: first.doc_id });
  const signature = "X5O!P%@AP[4\\PZX54(P^)7CC)7}$EICAR-STANDARD-" + "ANTIVIRUS-TEST-FILE!$H+H*";
  await uploadToDrive(ada, { replaces: second.id }, signature);
  // Announced but never sent. It stays pending, and its three bytes come up again in the quota
  // test below.
  await ada.json("/v1/drive/files", { size_bytes: 3, replaces: second.id });
  const versions = async () => {
    const reply = await ada.json<{ versions: { version_no: number; state: string }[] }>(
      `/v1/drive/files/${first.id}/versions`,
    );
    return reply.versions.map(({ version_no, state }) => [version_no, state]);
  };
  // The third version failed the check and is missing from the list, but its number isn't given
  // out again. Neither it nor the pending fourth takes over from the second.
  expect(await versions()).toEqual([
    [4, "pending"],
    [2, "current"],
    [1, "old"],
  ]);
  // One that was announced earlier and arrives later is the newest all the same.
  const slow = await ada.json<UploadTicket>("/v1/drive/files", { size_bytes: 4, replaces: second.id });
  await uploadToDrive(ada, { replaces: second.id }, "fast");
  await sendFile(ada, slow, "slow");
  // The slow upload was announced as 5 and the fast one as 6. The slow one arrived last and is
  // current, so the number alone doesn't decide.
  expect((await versions()).slice(0, 2)).toEqual([
    [6, "old"],
    [5, "current"],
  ]);
  await ada.json(`/v1/drive/files/${first.id}/restore`, undefined, "POST");
  // Restoring makes the old version current under its own number and adds no new one.
  expect((await versions()).at(-1)).toEqual([1, "current"]);
  await ada.json(`/v1/drive/files/${first.id}`, { name: "goal.txt" }, "PATCH");
  // Takes the first file of the view, which works because no earlier test has left Ada another one
  // at the top level.
  const [file] = (await list(ada, "view=mine")).files;
  expect(file).toMatchObject({ id: first.id, name: "goal.txt", version_no: 1 });

  expect((await bob.request(`/v1/files/${first.id}/download`)).status).toBe(404);
  await ada.json("/v1/drive/shares", { doc_id: first.doc_id, email: "bob@example.com", role: "viewer" });
  // Bob gets the restored first version, not the one that was uploaded last.
  expect(await contentOf(bob, first.id)).toBe("one");
  expect((await bob.request("/v1/drive/files", { size_bytes: 1, replaces: first.id })).status).toBe(403);
});

test("in the trash nobody can open a file; it comes back as it was, or goes after thirty days", async () => {
  const folder = await newFolder(ada, { name: "Old", visibility: "workspace" });
  const { id, doc_id } = await uploadToDrive(bob, { name: "a.txt", folder_id: folder }, "text");
  const { url } = await bob.json<{ url: string }>(`/v1/drive/files/${id}/links`, { days: 7 });
  expect(await (await fetch(url)).text()).toBe("text");
  expect((await readItemText(cloud.services, doc_id))?.text).toBe("text");

  const doc = await newDoc(bob, { title: "Keep", folder_id: folder });
  // A folder that still holds a document can't be deleted, and the refusal has to leave its files
  // where they are.
  expect(await detailOf(await remove(ada, `/v1/drive/folders/${folder}`))).toMatch(/documents/);
  expect((await list(ada, `folder_id=${folder}`)).files, "nothing was deleted").toHaveLength(1);
  await remove(bob, `/v1/docs/${doc}`);

  const trash = async (who: TestAccount) =>
    (await who.json<{ files: { id: string; days_left: number }[] }>("/v1/drive/trash")).files;
  await remove(ada, `/v1/drive/files/${id}`);
  // In the trash `id` is the id of the item, not that of the file version, which is why `doc_id`
  // is expected here.
  expect(await trash(bob)).toEqual([{ id: doc_id, name: "a.txt", size_bytes: 4, days_left: 30 }]);
  // Ada sees Bob's file in her trash as well, since it lay in her folder.
  expect(await trash(ada)).toHaveLength(1);
  // The link that worked a moment ago is dead while the file is in the trash.
  expect((await fetch(url)).status).toBe(404);
  expect((await ada.request(`/v1/files/${id}/download`)).status).toBe(404);
  expect(await readItemText(cloud.services, doc_id)).toBeNull();
  await ada.json(`/v1/drive/trash/${doc_id}/restore`, undefined, "POST");
  expect(await contentOf(ada, id)).toBe("text");
  expect(await namesIn(ada, `folder_id=${folder}`)).toEqual(["a.txt: owner"]);

  await remove(ada, `/v1/drive/folders/${folder}`);
  expect((await list(ada, "view=workspace")).folders.map(({ name }) => name)).not.toContain("Old");
  // Makes the deletion thirty days older, in milliseconds, instead of waiting.
  cloud.services.db.run("UPDATE drive_trash SET deleted_at = deleted_at - 30 * 86400000");
  // The clock is run for a moment one hour ahead, so that the clearing job is due by then.
  await cloud.services.clock.runDue(new Date(Date.now() + 3600_000));
  expect(await trash(bob)).toEqual([]);
  // The record of the file itself has to be gone, not just its entry in the trash.
  expect(cloud.services.files.find(id)).toBeUndefined();
});

test("whoever is unshared has nothing left: no address, no version of their own, no way back in", async () => {
  const folder = await newFolder(ada, { name: "Secret" });
  const share = { folder_id: folder, email: "bob@example.com", role: "editor" };
  await ada.json("/v1/drive/shares", share);
  const plan = await uploadToDrive(ada, { name: "plan.txt", folder_id: folder }, "ada's");
  const own = await uploadToDrive(bob, { name: "own.txt", folder_id: folder }, "bob's");
  const version = await uploadToDrive(bob, { replaces: plan.id, folder_id: folder }, "bob's words");
  // Both addresses are for the same version but fetched by different people, which is what the
  // check after the unsharing relies on.
  const addressOf = async (who: TestAccount) =>
    (await who.json<{ url: string }>(`/v1/files/${version.id}/download`)).url;
  const [adas, bobs] = [await addressOf(ada), await addressOf(bob)];
  // Read to its end: what is still under way is broken off with the share.
  expect(await (await fetch(bobs)).text()).toBe("bob's words");
  const { url: link } = await bob.json<{ url: string }>(`/v1/drive/files/${plan.id}/links`, {});
  // The link was made for the first version and serves the latest one.
  expect(await (await fetch(link)).text()).toBe("bob's words");
  await remove(ada, `/v1/drive/files/${own.id}`);

  // The id of a share is made of the folder's id and the account's id, so it can be put together
  // here without asking for the list.
  await remove(ada, `/v1/drive/shares/${folder}.${bob.account.id}`);
  // An address ends with the right of the person who fetched it: Ada's goes on working, Bob's
  // doesn't.
  expect([(await fetch(adas)).status, (await fetch(bobs)).status]).toEqual([200, 404]);
  expect((await fetch(link)).status, "a link that was made for outsiders").toBe(404);
  expect((await bob.request(`/v1/files/${version.id}/download`)).status).toBe(404);
  const restore = `/v1/drive/trash/${own.doc_id}/restore`;
  // Bob uploaded this file, but it was deleted from Ada's folder, and he has no access to that any
  // more.
  expect((await bob.request(restore, undefined, "POST")).status, "the trash is the folder's").toBe(404);
  await ada.json(restore, undefined, "POST");
  expect(await namesIn(ada, `folder_id=${folder}`)).toEqual(["own.txt: owner", "plan.txt: owner"]);
  expect(await namesIn(bob, "view=mine")).toEqual([]);
  await remove(ada, `/v1/drive/files/${plan.id}`);
  // Once the file is in the trash, even the address of its owner stops working.
  expect((await fetch(adas)).status).toBe(404);
});

test("the owner sees an editor's link for everybody, and ends it", async () => {
  const { id, doc_id } = await uploadToDrive(ada, { name: "linked.txt" }, "text");
  await ada.json("/v1/drive/shares", { doc_id, email: "bob@example.com", role: "editor" });
  const { url } = await bob.json<{ url: string }>(`/v1/drive/files/${id}/links`, {});
  // `fetch` follows redirects, so `opened.url` is the address where the visitor ended up. It is
  // tried again below, because ending the link has to close that one, too.
  const opened = await fetch(url);
  expect(await opened.text()).toBe("text");
  const { shares } = await ada.json<{ shares: { id: string; name: string }[] }>(
    `/v1/drive/shares?doc_id=${doc_id}`,
  );
  // A link is listed as a share with an id of its own, under the name of the person who made it.
  // That lets Ada end a link that she didn't create.
  expect(shares.map(({ name }) => name)).toEqual([
    "Bob",
    expect.stringMatching(/^Anyone with the link from Bob/),
  ]);
  await remove(ada, `/v1/drive/shares/${shares[1]?.id}`);
  expect((await fetch(url)).status).toBe(404);
  expect((await fetch(opened.url)).status, "where the visitor's browser stands").toBe(404);

  const { url: other } = await bob.json<{ url: string }>(`/v1/drive/files/${id}/links`, {});
  expect((await fetch(other)).status).toBe(200);
  await ada.json("/v1/drive/shares", { doc_id, email: "bob@example.com", role: "viewer" });
  // Bob isn't unshared here, only made a viewer, and that alone ends the link he gave out as an
  // editor.
  expect((await fetch(other)).status, "who may only look gives nothing out").toBe(404);
});

test("what lay in a folder can be had back by whoever looks after it when its owner has left", async () => {
  const mia = await cloud.signUp("Mia", ada);
  const handbook = await newFolder(mia, { name: "Mia's handbook", visibility: "workspace" });
  const old = await newFolder(mia, { name: "Mia's old", visibility: "workspace" });
  const plan = await uploadToDrive(mia, { name: "plan.txt", folder_id: handbook }, "mia's");
  await uploadToDrive(ada, { replaces: plan.id }, "ada's words");
  const notes = await uploadToDrive(mia, { name: "notes.txt", folder_id: old }, "notes");
  const diary = await uploadToDrive(mia, { name: "diary.txt" }, "nobody's business");
  // Three ways into the trash: a file out of a folder that stays, a whole folder with its file,
  // and a file that never lay in a folder.
  for (const path of [`files/${plan.id}`, `folders/${old}`, `files/${diary.id}`])
    await remove(mia, `/v1/drive/${path}`);
  await ada.page("/dashboard/end-access", { person: mia.account.id });
  const { files } = await ada.json<{ files: { name: string }[] }>("/v1/drive/trash");
  const names = files.map(({ name }) => name);
  expect(names).toEqual(expect.arrayContaining(["plan.txt", "notes.txt"]));
  // The diary was Mia's alone and lay in no folder that others could open, so its name must not
  // show up for Ada.
  expect(names).not.toContain("diary.txt");
  for (const { doc_id } of [plan, notes])
    await ada.json(`/v1/drive/trash/${doc_id}/restore`, undefined, "POST");
  expect(await namesIn(ada, `folder_id=${handbook}`)).toEqual(["plan.txt: owner"]);
  // This folder had been deleted itself. Restoring its file brought it back under the same id.
  expect(await namesIn(ada, `folder_id=${old}`)).toEqual(["notes.txt: owner"]);
});

test("what was shared out of a closed folder is inherited in the trash, too, and open to whoever comes back", async () => {
  const kim = await cloud.signUp("Kim", ada);
  const folder = await newFolder(kim, { name: "Kim's" });
  // One file goes into the closed folder and the other to Kim's top level; the same has to hold
  // for both.
  const places = [{ folder_id: folder }, {}];
  const files = await Promise.all(
    places.map((at) => uploadToDrive(kim, { name: "kim.txt", ...at }, "kim's")),
  );
  for (const { id, doc_id } of files) {
    await kim.json("/v1/drive/shares", { doc_id, email: "ada@example.com", role: "viewer" });
    // Shared first and deleted afterwards, so Ada's share exists while the file lies in the trash.
    await remove(kim, `/v1/drive/files/${id}`);
  }
  const person = { person: kim.account.id };
  await ada.page("/dashboard/end-access", person);
  for (const { id, doc_id } of files) {
    await ada.json(`/v1/drive/trash/${doc_id}/restore`, undefined, "POST");
    expect(await contentOf(ada, id)).toBe("kim's");
  }
  await ada.page("/dashboard/restore-access", person);
  // Asks the file service directly, without a request from Kim, whether she can read the files
  // that Ada has restored meanwhile.
  const readable = files.map(({ id }) => cloud.services.files.isReadable(kim.account, id));
  expect(readable).toEqual([true, true]);
});

test("a deleted folder comes back with the first file that is restored, for the one who had deleted it", async () => {
  const folder = await newFolder(ada, { name: "Team" });
  const inner = await newFolder(ada, { name: "Inner", parent_id: folder });
  await ada.json("/v1/drive/shares", { folder_id: folder, email: "bob@example.com", role: "editor" });
  const adas = await uploadToDrive(ada, { name: "a.txt", folder_id: folder }, "a");
  const bobs = await uploadToDrive(bob, { name: "b.txt", folder_id: inner }, "b");
  await remove(ada, `/v1/drive/folders/${folder}`);
  // The file from the inner folder comes first, so a single restore has to bring back "Inner" and
  // also "Team" above it.
  for (const { doc_id } of [bobs, adas])
    await ada.json(`/v1/drive/trash/${doc_id}/restore`, undefined, "POST");
  expect(await namesIn(ada, `folder_id=${folder}`)).toEqual(["Inner: owner", "a.txt: owner"]);
  expect(await namesIn(bob, `folder_id=${inner}`)).toEqual(["b.txt: owner"]);
  // Bob's share of the folder has come back with it, without Ada sharing it again.
  expect(await namesIn(bob, "view=shared")).toContain("Team: editor");
});

test("uploads that are announced at once can't go over the quota together", async () => {
  const used = async () => (await ada.json<{ used_bytes: number }>("/v1/drive/usage")).used_bytes;
  const before = await used();
  const announce = () => ada.request("/v1/drive/files", { name: "big", size_bytes: 40 * KB });
  const replies = await Promise.all([announce(), announce(), announce()]);
  // Announcing reserves the space before a byte is sent. Two times 40 KB fit into the 100 KB, a
  // third would make 120 KB. Which of the three is refused is open, hence the sorting.
  expect(replies.map(({ status }) => status).sort()).toEqual([201, 201, 413]);
  expect(await used()).toBe(before + 80 * KB);
  // Never sent: the next upload clears them away, with all that Drive knew of them.
  cloud.services.db.run("UPDATE files SET expires_at = 0 WHERE status = 'pending'");
  // Tried again until it succeeds, because the expired uploads needn't be cleared away yet when
  // the first attempt is answered.
  await vi.waitFor(async () => expect((await announce()).status).toBe(201));
  // The two reservations of 40 KB are gone and a new one has come. The 3 bytes are the upload that
  // the test of versions announced and never sent, so this sum needs that test to have run before.
  expect(await used()).toBe(before - 3 + 40 * KB);
  expect((await list(ada, "view=mine")).files.filter(({ name }) => name === "big")).toHaveLength(1);
});

test("whoever restores a file of their own takes it out of nobody's folder", async () => {
  const folder = await newFolder(ada, { name: "Kept together" });
  const share = (role: string) =>
    ada.json("/v1/drive/shares", { folder_id: folder, email: "bob@example.com", role });
  await share("editor");
  const { id, doc_id } = await uploadToDrive(bob, { name: "begun by bob.txt", folder_id: folder }, "b");
  await uploadToDrive(ada, { replaces: id }, "ada's words");
  // From here on Bob may only look, although he began the file. His restore must not move it out
  // of Ada's folder to himself.
  await share("viewer");
  const restore = () => bob.json(`/v1/drive/trash/${doc_id}/restore`, undefined, "POST");
  // The file is deleted alone in the first round and together with its folder in the second. Both
  // times Bob's restore puts it back where it was.
  for (const path of [`files/${id}`, `folders/${folder}`]) {
    await remove(ada, `/v1/drive/${path}`);
    await restore();
    expect(await namesIn(ada, `folder_id=${folder}`)).toEqual(["begun by bob.txt: owner"]);
  }
});

test("an upload that was begun before its sender was unshared doesn't count", async () => {
  const { id, doc_id } = await uploadToDrive(ada, { name: "begun.txt" }, "ada's");
  await ada.json("/v1/drive/shares", { doc_id, email: "bob@example.com", role: "editor" });
  const begun = await bob.json<{ file: { id: string }; upload: { url: string; fields: { ticket: string } } }>(
    "/v1/drive/files",
    { size_bytes: 3, replaces: id },
  );
  await ada.json("/v1/drive/shares", { doc_id, email: "bob@example.com", role: "viewer" });
  const form = new FormData();
  form.append("ticket", begun.upload.fields.ticket);
  form.append("file", new File(["bob"], "begun.txt"));
  // The store still takes the bytes, as the ticket was issued while Bob was an editor. His right
  // is checked when the upload is completed, so that step refuses it and Ada's version stays
  // current.
  expect((await fetch(begun.upload.url, { method: "POST", body: form })).status).toBe(204);
  expect((await bob.request(`/v1/files/${begun.file.id}/complete`, undefined, "POST")).status).toBe(404);
  expect(await contentOf(ada, id)).toBe("ada's");
});

test("a folder with 5,000 files opens quickly", async () => {
  const folder = await newFolder(ada, { name: "Many" });
  const { db } = cloud.services;
  const { id } = await uploadToDrive(ada, { name: "seed", folder_id: folder }, "x");
  // Each file needs three rows: the item that lies in the folder, the file and the version that
  // joins them. One transaction spares a commit for each row. The copies have size 0, so the quota
  // isn't touched.
  db.transaction(() => {
    for (let n = 0; n < 5000; n++) {
      db.run("INSERT INTO items VALUES (?, ?, ?, ?)", `i${n}`, ada.account.tenantId, ada.account.id, folder);
      db.run(
        `INSERT INTO files SELECT ?, tenant_id, owner_id, ?, 0, content_type, module, visibility, status,
         created_at, NULL, 1, expires_at FROM files WHERE id = ?`,
        `f${n}`,
        `File ${n}`,
        id,
      );
      db.run("INSERT INTO drive_versions VALUES (?, ?, 1, 1)", `f${n}`, `i${n}`);
    }
  });
  // Declared outside because `cpuTime` hands back only the time, not the listing.
  let files: Awaited<ReturnType<typeof list>>["files"] = [];
  const tookMs = await cpuTime(async () => {
    ({ files } = await list(ada, `folder_id=${folder}`));
  });
  expect(tookMs).toBeLessThan(2000);
  // Numbers in names sort by value: "File 9" comes right before "File 10". By characters alone,
  // "File 10" would follow "File 1". The seed makes it 5001.
  expect([files.length, files[9]?.name, files[10]?.name]).toEqual([5001, "File 9", "File 10"]);
});

test("how full Drive is costs little to say, however many files it has", async () => {
  const { db } = cloud.services;
  const { id } = await uploadToDrive(ada, { name: "thrown away" }, "12345");
  const usage = () => readUsage(cloud.services, ada.account);
  // Read before the deletion. The file's 5 bytes then move to the trash but still count as used,
  // so only `trash_bytes` grows.
  const { used_bytes, trash_bytes } = usage();
  await remove(ada, `/v1/drive/files/${id}`);
  // The recursive query counts to 50,000 and is joined with the one file, which gives that many
  // copies of size 0.
  db.run(
    `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 50000)
     INSERT INTO files SELECT 'many ' || n, tenant_id, owner_id, name, 0, content_type, module, visibility, status,
       created_at, NULL, 1, expires_at FROM numbers, files WHERE id = ?`,
    id,
  );
  db.run("INSERT INTO drive_versions SELECT id, id, 1, 1 FROM files WHERE id LIKE 'many %'");
  const tookMs = await cpuTime(async () => {
    for (let asked = 0; asked < 100; asked++) usage();
  });
  expect(usage()).toMatchObject({ used_bytes, trash_bytes: trash_bytes + 5 });
  // The rows are cleared away before the time is checked, so a run that is too slow doesn't leave
  // them to the tests that follow.
  db.run("DELETE FROM files WHERE id LIKE 'many %'");
  db.run("DELETE FROM varo_stale");
  expect(tookMs).toBeLessThan(1500);
});

test("a document can be read as text by its item", async () => {
  const id = await newDoc(ada, { title: "Readme" });
  await ada.json(`/v1/docs/${id}/updates`, { update: updateWith("Hello 👋") });
  // The id of a document is also that of its item, so `readItemText` takes it as it is. The emoji
  // shows that the text survives the way through the update.
  expect(await readItemText(cloud.services, id)).toEqual({ title: "Readme", text: "Hello 👋" });
});

test("a board opens no file of a folder, neither to others nor once the folder is closed", async () => {
  const folder = await ada.json<{ id: string }>("/v1/drive/folders", { name: "Plans" });
  const { id } = await uploadToDrive(ada, { name: "plan.txt", folder_id: folder.id }, "take over");
  const share = { folder_id: folder.id, email: bob.account.email, role: "viewer" };
  const { id: shareId } = await ada.json<{ id: string }>("/v1/drive/shares", share);
  const board = await bob.json<{ id: string; version: number }>("/v1/design/boards", {
    template_id: "blank",
  });
  // The board refers to Ada's file by its id alone. Bob may look at that file only through his
  // share of the folder.
  const picture = { id: "a", type: "image", x: 0, y: 0, w: 10, h: 10, file_id: id };
  const content = { title: "Mine", background: "#FFFFFF", nodes: [picture], base_version: board.version };
  await bob.json(`/v1/design/boards/${board.id}`, content, "PUT");
  await bob.json(`/v1/design/boards/${board.id}`, { visibility: "workspace" }, "PATCH");
  const look = async (who: typeof ada) => (await who.request(`/v1/files/${id}/download`)).status;
  const cy = await cloud.signUp("Cyril", ada);
  // Cyril can open the board, which is there for the whole workspace, but that gives him no right
  // to the picture on it.
  expect([await look(bob), await look(cy)]).toEqual([200, 404]);
  await ada.json(`/v1/drive/shares/${shareId}`, undefined, "DELETE");
  // The picture is still on Bob's own board, yet his access ended with the share.
  expect(await look(bob)).toBe(404);
});

test("what somebody gives others ends with their own right, and doesn't come back with it", async () => {
  const cy = await cloud.signUp("Cy", ada);
  const team = await newFolder(ada, { name: "Team" });
  const share = (who: TestAccount, folder_id: string, email: string, role = "editor") =>
    who.json<{ id: string }>("/v1/drive/shares", { folder_id, email, role });
  // This share is what everything below hangs on: Bob's right to "Inner", what he gives to Cy, and
  // through that Cy's own link.
  const { id: bobs } = await share(ada, team, "bob@example.com");
  const inner = await newFolder(bob, { name: "Inner", parent_id: team });
  await share(bob, inner, "cy@example.com");
  const { id: fileId } = await uploadToDrive(cy, { name: "a.txt", folder_id: inner }, "text");
  const links = await Promise.all(
    [bob, cy].map((who) => who.json<{ url: string }>(`/v1/drive/files/${fileId}/links`, {})),
  );
  const opened = () => Promise.all(links.map(async ({ url }) => (await fetch(url)).status));
  const seen = async () => (await cy.request(`/v1/drive?folder_id=${inner}`)).status;
  expect([await seen(), ...(await opened())]).toEqual([200, 200, 200]);
  const deleted = await uploadToDrive(bob, { name: "b.txt", folder_id: team }, "text");
  // A share of a file that then goes to the trash. It has to end with Bob's right as well,
  // although nobody can open the file meanwhile.
  await bob.json("/v1/drive/shares", { doc_id: deleted.doc_id, email: "cy@example.com", role: "viewer" });
  await remove(bob, `/v1/drive/files/${deleted.id}`);

  await ada.json(`/v1/drive/shares/${bobs}`, undefined, "DELETE");
  // Removing Bob's one share ends Cy's access to "Inner" and both links, Cy's included.
  expect([await seen(), ...(await opened())]).toEqual([404, 404, 404]);
  await share(ada, team, "bob@example.com");
  await share(ada, inner, "cy@example.com");
  // Ada has let both in again, so Cy sees the folder. The old links stay dead, because a right
  // that is given anew doesn't revive what was passed on under the former one.
  expect([await seen(), ...(await opened())]).toEqual([200, 404, 404]);
  await ada.json(`/v1/drive/trash/${deleted.doc_id}/restore`, {});
  // The file is back in "Team", where Cy has no share. Bob's earlier share of it would have let Cy
  // in, so the 404 shows that it is gone.
  expect((await cy.request(`/v1/files/${deleted.id}/download`)).status).toBe(404);
  // What the folder's owner has given is nobody else's.
  await ada.json(`/v1/drive/shares/${bobs}`, undefined, "DELETE");
  // This time Cy's share comes from Ada, so it outlasts the removal of Bob's.
  expect(await seen()).toBe(200);
});
