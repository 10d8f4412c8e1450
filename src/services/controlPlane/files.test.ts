/*
 * Runs the file client against a local server that plays both the control plane and the storage. A
 * registration hands out the server's own /storage address, so the upload comes back to it and can
 * be examined in cloud.requests. Tests steer the answers through the words in scans, of which each
 * read of the record uses up one, and through losesAnswer. Before each test the user is signed in
 * and the list of requests emptied.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin, signOut } from "../account.ts";
import { type RecordedRequest, sendJson, startTestServer, type TestServer } from "../testing/httpServer.ts";
import { memoryStorage } from "../testing/memoryStorage.ts";
import { type CloudError, moduleRequest } from "./client.ts";
import { getFileDownloadUrl, uploadFile, waitForFileScan } from "./files.ts";

// The forms of a simulated page can't be sent.
vi.stubGlobal("localStorage", memoryStorage());

let cloud: TestServer;
let scans: string[];
let losesAnswer = false;
/**
 * The id holds a slash on purpose: only a client that encodes it reaches the route for "f%2F1"
 * below.
 */
const record = (status: string) => ({ id: "f/1", status });

beforeAll(async () => {
  cloud = await startTestServer(({ method, url }, response) => {
    if (url === "/v1/files") {
      const upload = { url: `${cloud.url}/storage`, fields: { secret: "s", name: "n" } };
      return { file: record("pending"), upload };
    }
    // Has to stand before the normal storage answer. The request has arrived, but the connection
    // breaks, so fetch rejects instead of giving a status.
    if (url === "/storage" && losesAnswer) return void response.destroy();
    if (url === "/storage") return "stored";
    if (url.endsWith("/complete")) return record("scanning");
    if (url.endsWith("/download")) return sendJson(response, 410, { detail: "The file is gone." });
    // Once the words are used up the scan counts as "clean", so a waiting client comes to an end.
    if (method === "GET" && url === "/v1/files/f%2F1") return record(scans.shift() ?? "clean");
    // Whatever matches no route above is refused with an object as its detail; the test of the
    // modules relies on that.
    return sendJson(response, 409, { detail: { version: 7, error: "Somebody was faster." } });
  });
  buildSettings.controlPlaneBase = cloud.url;
});
afterAll(() => cloud.close());
beforeEach(() => {
  accountFromLogin({ access_token: "access" }, { email: "a@b.c" });
  cloud.requests.length = 0;
});

it("registers a file, posts it without the account's token, and waits for its scan", async () => {
  scans = ["pending", "scanning", "infected"];
  // A file without name or type, so the registration must fill in "file" and
  // "application/octet-stream". The text "hello" makes the five bytes.
  const stored = await uploadFile(new File(["hello"], ""), { module: "spaces" });
  const [registration, upload] = cloud.requests as [RecordedRequest, RecordedRequest];
  expect(registration.body).toEqual({
    name: "file",
    size_bytes: 5,
    content_type: "application/octet-stream",
    module: "spaces",
    visibility: "private",
  });
  expect(upload.headers.authorization).toBeUndefined();
  // Picks the field names out of the raw form in the order sent: the ticket's fields first, the
  // file last.
  const names = [...String(upload.body).matchAll(/form-data; name="(\w+)"/g)].map(([, name]) => name);
  expect(names).toEqual(["secret", "name", "file"]);
  // Takes three reads: two words keep the wait going, and "infected" ends it just as "clean"
  // would.
  expect(await waitForFileScan(stored.id, { intervalMs: 1 })).toMatchObject({ status: "infected" });
  scans = ["pending", "pending"];
  // The deadline has passed before the first read, so the record comes back still pending and
  // without a pause.
  expect(await waitForFileScan(stored.id, { timeoutMs: -1 })).toMatchObject({ status: "pending" });
});

it("a file whose answer got lost has arrived", async () => {
  losesAnswer = true;
  const stored = await uploadFile(new File(["hello"], "a.txt"), { module: "spaces" });
  losesAnswer = false;
  // This status can only come from the completion, which is tried although the upload itself
  // threw.
  expect(stored.status).toBe("scanning");
});

it("says why it fails", async () => {
  await expect(getFileDownloadUrl("f")).rejects.toThrow("The file is gone.");
  // Without a token the call throws before it sends anything.
  signOut();
  await expect(getFileDownloadUrl("f")).rejects.toThrow("Sign in to upload files.");
});

it("modules have their own words for some refusals, and get at what came with them", async () => {
  // Turns the rejection into a value, so that the status and detail of the error can be compared
  // too.
  const failureOf = (request: Promise<unknown>) => request.catch((error: CloudError) => error);
  const plain = await failureOf(moduleRequest("/v1/design")("/boards"));
  expect(plain).toMatchObject({ status: 409, message: "Somebody was faster.", detail: { version: 7 } });
  const own = moduleRequest("/v1/design", { always: { 409: "Reload first." } });
  // The module's own words replace the server's message for this status.
  expect(await failureOf(own("/boards"))).toMatchObject({ message: "Reload first." });
});
