/*
 * Reads the page of a new account before and after an installer is put into the data folder, then
 * follows its link. The server keeps running in between, so the page has to look into the folder
 * anew.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";

test("who has just joined gets the installer that lies on the server, else the sources", async () => {
  const dataFolder = tempFolder();
  const cloud = await startTestControlPlane({}, { dataFolder });
  const ada = await cloud.signUp("Ada");
  const read = async () => (await ada.page("/auth/application")).text();
  expect(await read()).toContain("tarnwick.tar.gz");
  const folder = path.join(dataFolder, "downloads/desktop");
  mkdirSync(folder, { recursive: true });
  // "installer", the content written below, has 9 bytes.
  const release = { version: "2.70.0", file: "tarnwick-2.70.0-linux-x64.run", size: 9, sha512: "" };
  writeFileSync(path.join(folder, release.file), "installer");
  // The system and processor on the button come from this name, the link from `file` inside.
  writeFileSync(path.join(folder, "latest-linux-x64.json"), JSON.stringify(release));
  const page = await read();
  expect(page).toContain("Download Tarnwick for Linux (x64)");
  const [, link = ""] = /href="(\/downloads\/[^"]+)"/.exec(page) ?? [];
  expect(await (await fetch(cloud.url + link)).text()).toBe("installer");
  await cloud.close();
});
