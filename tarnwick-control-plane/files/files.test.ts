/*
 * Runs uploads, checks, previews and downloads against one control plane that all tests share,
 * mostly over HTTP and now and then through its services. An upload is announced with `register`,
 * posted with `send` and then completed, which starts the check; `upload` does all of it and polls
 * with `checked` until the check has ended. Because the account, the data folder and the database
 * are shared, tests look for the id of their own file rather than for an empty folder. The PATH is
 * shared too, so a test that installs a scanner has to take it away again.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import sharp from "sharp";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { connectComputer } from "../testing/visitor.ts";
import type { UploadTicket } from "./fileStore.ts";
import { type FileRecord, useTicket } from "./records.ts";

let dataFolder: string;
let cloud: TestControlPlane;
let ada: TestAccount;
/**
 * The one folder on the PATH. While it is empty, both scanners end with ENOENT and `hasVirus`
 * answers false, so a file's status and type depend on its content alone.
 */
let programs: string;
beforeAll(async () => {
  programs = mkdtempSync(path.join(tmpdir(), "programs-"));
  // A scanner that this computer may have is slow, or useless without signatures.
  vi.stubEnv("PATH", programs);
  dataFolder = mkdtempSync(path.join(tmpdir(), "files-"));
  cloud = await startTestControlPlane({}, { dataFolder });
  ada = await cloud.signUp("Ada");
});
afterAll(async () => {
  await cloud.close();
  vi.unstubAllEnvs();
  // The store deletes its folder in `pause` only when it had to make a temporary one itself. This
  // one was passed in, so it has to be removed here.
  for (const folder of [dataFolder, programs]) rmSync(folder, { recursive: true });
});
/**
 * A file lies there under its bare id, and its previews under names that begin with the id.
 */
const filesOnDisk = () => readdirSync(path.join(dataFolder, "files"));

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);

/**
 * `fields` comes last and so replaces the defaults. The size is what is announced, which some
 * tests make different from what they send.
 */
const register = (size_bytes: number, fields: object = {}) =>
  ada.json<UploadTicket>("/v1/files", {
    name: "a.txt",
    size_bytes,
    content_type: "text/plain",
    module: "drive",
    ...fields,
  });

/** As the application's page does it. */
function send({ upload }: UploadTicket, content: Uint8Array<ArrayBuffer>): Promise<Response> {
  const form = new FormData();
  // The ticket has to come before the file: the store finds out from it which record the bytes
  // belong to and how many to expect.
  for (const [name, value] of Object.entries(upload.fields)) form.append(name, value);
  form.append("file", new Blob([content]), "file");
  return fetch(upload.url, { method: "POST", body: form });
}

async function checked(id: string): Promise<FileRecord> {
  // The check is a background job, so its end can only be seen by asking again. Any status but
  // "scanning" ends the loop, "infected" and "failed" included.
  for (;;) {
    const record = await ada.json<FileRecord>(`/v1/files/${id}`);
    if (record.status !== "scanning") return record;
    await pause(20);
  }
}

async function upload(content: string | Buffer, fields: object = {}): Promise<FileRecord> {
  const bytes = Buffer.from(content);
  const ticket = await register(bytes.length, fields);
  expect((await send(ticket, bytes)).status).toBe(204);
  const completed = await ada.json<FileRecord>(`/v1/files/${ticket.file.id}/complete`, undefined, "POST");
  // The bytes have arrived by now, but `complete` answers without waiting for the check.
  expect(completed.status).toBe("scanning");
  return checked(ticket.file.id);
}

const urlOf = async ({ id }: FileRecord) => (await ada.json<{ url: string }>(`/v1/files/${id}/download`)).url;
const exists = async (id: string) => (await ada.request(`/v1/files/${id}`)).ok;

test("a file goes up, is checked and comes down as it was, whole or in pieces", async () => {
  // 300,000 bytes in which the byte at position n is the digit n % 10, so a piece shows by its
  // text where it was cut: bytes 2 to 4 are "234".
  const text = "0123456789".repeat(30_000);
  // The folder in front of the name must be gone afterwards, while umlauts, the space and brackets
  // must survive, percent-encoded in the header.
  const file = await upload(text, { name: "../Größe (1).txt", visibility: "workspace" });
  expect(file).toEqual({
    id: file.id,
    name: "Größe (1).txt",
    size_bytes: 300_000,
    content_type: "text/plain",
    module: "drive",
    visibility: "workspace",
    status: "clean",
  });
  const url = await urlOf(file);
  const reply = await fetch(url);
  expect(await reply.text()).toBe(text);
  expect(Object.fromEntries(reply.headers)).toMatchObject({
    "access-control-allow-origin": "*",
    "content-type": "text/plain",
    "content-disposition": "attachment; filename*=UTF-8''Gr%C3%B6%C3%9Fe%20%281%29.txt",
  });
  // Both ends of a range count, and the last byte is 299999. An end beyond it is cut back, which
  // leaves the one byte "9"; a start at 300000 has nothing to give and is refused.
  for (const [range, status, body] of [
    ["bytes=2-4", 206, "234"],
    ["bytes=299998-", 206, "89"],
    ["bytes=-3", 206, "789"],
    ["bytes=299999-999999", 206, "9"],
    ["bytes=300000-", 416, ""],
  ] as const) {
    const piece = await fetch(url, { headers: { range } });
    expect([piece.status, await piece.text()], range).toEqual([status, body]);
  }
});

test("an address for a download is no address for anything else, and ends", async () => {
  const [first, second] = [await upload("first"), await upload("second")];
  const url = await urlOf(first);
  const status = async (address: string) => (await fetch(address)).status;
  // The signature covers id, end and reader, so it doesn't fit when the id is exchanged or, as in
  // the next line, the end is moved.
  expect(await status(url.replace(first.id, second.id))).toBe(404);
  expect(await status(url.replace(/until=\d/, "until=9"))).toBe(404);
  // An address ends 24 hours after the next full hour. Asked for at 10:20, it lasts until 11:00
  // the next day: 23 hours later it still opens, 25 hours later it doesn't. Only Date is faked, so
  // that timers and the network go on working.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 23 * 3600_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await status(url)).toBe(200);
  vi.setSystemTime(Date.now() + 2 * 3600_000);
  expect(await status(url)).toBe(404);
});

test("an address that a computer got ends when that computer is signed out", async () => {
  const file = await upload("plans");
  const lost = await connectComputer(cloud.url, ada.cookie);
  const headers = { authorization: `Bearer ${lost.api_token}` };
  const reply = await fetch(`${cloud.url}/v1/files/${file.id}/download`, { headers });
  const { url } = (await reply.json()) as { url: string };
  const own = await urlOf(file);
  // Both addresses open the same file for the same account but were made for different readers.
  // The reader is looked up again with each request, so signing out ends one address although its
  // signature still fits.
  const look = () => Promise.all([url, own].map(async (address) => (await fetch(address)).status));
  expect(await look()).toEqual([200, 200]);
  await fetch(`${cloud.url}/v1/auth/sign-out`, { method: "POST", headers });
  expect(await look()).toEqual([404, 200]);
});

test("nothing that was uploaded runs in the name of the control plane", async () => {
  const page = await upload("<script>alert(1)</script>", { name: "x.html", content_type: "text/html" });
  const { headers } = await fetch(await urlOf(page));
  expect(headers.get("content-disposition")).toMatch(/^attachment/);
  expect(headers.get("content-security-policy")).toMatch(/^sandbox; default-src 'none';(?!.*script)/);
  expect(headers.get("x-content-type-options")).toBe("nosniff");
  // This type begins like a picture's but is none that file-type knows. `typeByContent` returns
  // such a type as claimed, so what counts here is how the download is answered.
  const disguised = await fetch(
    await urlOf(await upload("<h1>Sign in</h1>", { content_type: "image/x,text/html" })),
  );
  expect(disguised.headers.get("content-disposition")).toMatch(/^attachment/);
  const picture = await fetch(await urlOf(await upload(PNG, { content_type: "image/png" })));
  expect(picture.headers.get("content-disposition")).toMatch(/^inline/);
});

test("a picture has previews, made once, under the same signature, and removed with it", async () => {
  // Orientation 6 means that the picture is to be shown turned by a quarter: 3000 × 1500 is seen
  // as 1500 × 3000. The previews have to come out upright, hence 320 × 640 and 1024 × 2048.
  const photo = await sharp({ create: { width: 3000, height: 1500, channels: 3, background: "#3070a0" } })
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer();
  const file = await upload(photo, { name: "a.jpg", content_type: "image/jpeg" });
  const url = await urlOf(file);
  const load = async (size: string) => {
    const reply = await fetch(`${url}&preview=${size}`);
    expect(reply.headers.get("cache-control")).toContain("max-age=86400");
    const { format, width, height } = await sharp(await reply.arrayBuffer()).metadata();
    return { format, width, height };
  };
  const card = { format: "webp", width: 320, height: 640 };
  // Two cards are asked for at the same time, before one exists. "huge" is no known size and gets
  // the original, whose metadata still gives the width and height before turning.
  expect(await Promise.all(["card", "card", "large", "huge"].map(load))).toEqual([
    card,
    card,
    { format: "webp", width: 1024, height: 2048 },
    { format: "jpeg", width: 3000, height: 1500 },
  ]);
  const kept = path.join(dataFolder, "files", `${file.id}.card.webp`);
  const made = statSync(kept).ino;
  // An unchanged inode shows that no new file was put in the place of the first preview.
  expect([await load("card"), statSync(kept).ino]).toEqual([card, made]);
  expect((await fetch(`${url.replace(/signature=./, "signature=")}&preview=card`)).status).toBe(404);

  cloud.services.files.remove(file.id, "drive");
  expect(filesOnDisk().filter((name) => name.startsWith(file.id))).toEqual([]);
  const text = await upload("no picture");
  expect((await fetch(`${await urlOf(text)}&preview=card`)).status).toBe(422);
});

describe("an upload that isn't what was announced leaves nothing behind", () => {
  // Five bytes are sent both times. With 6 announced, the stream ends too early and gives 422;
  // with 4, the count exceeds the limit and gives 413.
  test.each([
    ["shorter", 6, 422],
    ["longer", 4, 413],
  ])("%s", async (_name, announced, status) => {
    const ticket = await register(announced);
    expect((await send(ticket, Buffer.from("12345"))).status).toBe(status);
    expect(await exists(ticket.file.id)).toBe(false);
    expect(filesOnDisk()).not.toContain(ticket.file.id);
  });

  test("broken off", async () => {
    const ticket = await register(1_000_000);
    // Written by hand because it has to stop midway: the header promises 1,000,200 bytes, and
    // little more than 100,000 follow, so the server keeps waiting for the rest.
    const sending = request(ticket.upload.url, {
      method: "POST",
      headers: { "content-type": "multipart/form-data; boundary=x", "content-length": 1_000_200 },
    });
    // Destroying the request emits an error, which would be thrown if nobody listened.
    sending.on("error", () => {});
    const field = `--x\r\ncontent-disposition: form-data; name="ticket"\r\n\r\n${ticket.upload.fields.ticket}\r\n`;
    sending.write(
      `${field}--x\r\ncontent-disposition: form-data; name="file"; filename="a"\r\n\r\n${"a".repeat(100_000)}`,
    );
    await vi.waitFor(() => expect(filesOnDisk()).toContain(ticket.file.id));
    expect((await ada.request(`/v1/files/${ticket.file.id}/complete`, undefined, "POST")).status).toBe(409);
    sending.destroy();
    await vi.waitFor(async () => expect(await exists(ticket.file.id)).toBe(false));
    // Needs no waiting of its own: `remove` deletes the bytes before the record, and the record is
    // already gone.
    expect(filesOnDisk()).not.toContain(ticket.file.id);
  });

  test("under way when the control plane was killed", async () => {
    const { file, upload } = await register(9);
    // Builds what a killed process leaves: a used ticket and some bytes, with no upload under way
    // in memory. `begin` must then clear it away as at a start.
    useTicket(cloud.services.db, upload.fields.ticket ?? "");
    writeFileSync(path.join(dataFolder, "files", file.id), "half");
    cloud.services.files.begin();
    expect(await exists(file.id)).toBe(false);
    expect(filesOnDisk()).not.toContain(file.id);
  });
});

test("an upload address takes one file, once", async () => {
  const ticket = await register(3);
  expect((await ada.request(`/v1/files/${ticket.file.id}/complete`, undefined, "POST")).status).toBe(409);
  expect((await ada.request(`/v1/files/${ticket.file.id}/download`)).status).toBe(409);
  expect((await send(ticket, Buffer.from("one"))).status).toBe(204);
  expect((await send(ticket, Buffer.from("two"))).status).toBe(403);
  const made = { ...ticket, upload: { ...ticket.upload, fields: { ticket: "guessed" } } };
  expect((await send(made, Buffer.from("two"))).status).toBe(403);
  await ada.json(`/v1/files/${ticket.file.id}/complete`, undefined, "POST");
  // Still "one": the refused second post didn't touch the bytes of the first.
  expect(await (await fetch(await urlOf(await checked(ticket.file.id)))).text()).toBe("one");
});

test("without ClamAV, the test signature and files that pretend to be pictures are only downloaded", async () => {
  // In two halves, or scanners would report this file.
  const signature = "X5O!P%@AP[4\\PZX54(P^)7CC)7}$EICAR-STANDARD-" + "ANTIVIRUS-TEST-FILE!$H+H*";
  // The fourth value is the type expected after the check; where it is missing, the claimed type
  // has to stay. A PNG claimed as "video/mp4" becomes "image/png", while a script claimed as
  // "text/x-sh" keeps its type, since browsers don't show that as a picture or recording.
  for (const [content, content_type, status, type = content_type] of [
    [signature, "text/plain", "infected"],
    ["#!/bin/sh\nrm -rf ~", "image/png", "clean", "application/octet-stream"],
    ["#!/bin/sh\nrm -rf ~", "application/pdf", "clean", "application/octet-stream"],
    ["export {}", "video/mp2t", "clean", "application/octet-stream"],
    ["#!/bin/sh\nrm -rf ~", "text/x-sh", "clean"],
    [PNG, "image/png", "clean"],
    [PNG, "image/jpeg", "clean", "image/png"],
    [PNG, "video/mp4", "clean", "image/png"],
    [PNG, "", "clean", "image/png"],
    ["%PDF-1.7", "application/pdf", "clean"],
    ["", "text/plain", "clean"],
  ] as const) {
    const file = await upload(Buffer.from(content as string), { content_type });
    expect([file.status, file.content_type], `${content.slice(0, 20)} as ${content_type}`).toEqual([
      status,
      type,
    ]);
    // Only the bytes are deleted. The record stays, so that the status can still be read.
    if (status === "infected") expect(filesOnDisk()).not.toContain(file.id);
  }
});

test("ClamAV decides when it is installed, and the owner hears when it can't", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  // `clamdscan` stays missing, so the store has to go on to the second program.
  const scanner = path.join(programs, "clamscan");
  onTestFinished(() => {
    rmSync(scanner);
    log.mockRestore();
  });
  for (const [code, status] of [
    [0, "clean"],
    [1, "infected"],
    [2, "failed"],
  ] as const) {
    // The script manages with what the shell has built in, as the PATH offers no other programs.
    // Exit code 2 is neither clean nor infected, so its output becomes the reason in the
    // notification.
    writeFileSync(scanner, `#!/bin/sh\necho No signatures\nexit ${code}`, { mode: 0o755 });
    expect((await upload("some text")).status).toBe(status);
  }
  const { items } = await ada.json<{ items: object[] }>("/v1/notifications");
  expect(items[0]).toMatchObject({
    title: "“a.txt” couldn't be checked",
    body: "ClamAV can't scan: No signatures",
  });
});

test("a module lets others of the workspace read a file, and its own files are checked too", async () => {
  const { files } = cloud.services;
  const made = { name: "a.png", contentType: "image/png", module: "design", visibility: "private" } as const;
  // `store` answers after the check, so the corrected type is there without polling.
  expect(await files.store(ada.account, made, Buffer.from("no picture"))).toMatchObject({
    contentType: "application/octet-stream",
  });
  const file = await files.store(ada.account, made, PNG);
  expect(file).toMatchObject({ status: "clean", sizeBytes: PNG.length });

  const member = (await cloud.signUp("Bob", ada)).account;
  const stranger = (await cloud.signUp("Eve")).account;
  expect(() => files.requireReadable(member, file.id)).toThrow("isn't shared with you");
  // The rule looks at the id alone and would let in any account. The stranger is still refused
  // because the workspace is compared before any module is asked.
  files.allowReading("boards", (_account, id) => id === file.id);
  expect(files.requireReadable(member, file.id)).toEqual(file);
  expect(() => files.requireReadable(stranger, file.id)).toThrow("isn't shared with you");

  // Ends without an error and without effect, since the file belongs to the module "design".
  files.remove(file.id, "drive");
  expect(files.find(file.id), "it is kept by another module").toEqual(file);
  files.remove(file.id, "design");
  expect(files.find(file.id)).toBeUndefined();
  expect(filesOnDisk()).not.toContain(file.id);
});
