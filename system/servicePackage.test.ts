/*
 * Packs the real service into a temporary folder and checks when an existing archive is replaced
 * or kept.
 */
import { stat, writeFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { ServicePackage } from "./servicePackage.ts";
import { tempFolder } from "./testing/tempFolder.ts";

it("packs the service again when what lies there was made from others' sources, and only then", async () => {
  const packed = new ServicePackage(tempFolder());
  // By the version before an update, after the update's own files were made.
  await writeFile(packed.archive, "old");
  // "old" was written just now, so a check for archives older than their sources would wrongly
  // keep it.
  const digest = await packed.digest();
  const { size, ino } = await stat(packed.archive);
  expect(size).toBeGreaterThan(1_000_000);
  expect(await packed.digest()).toBe(digest);
  expect((await stat(packed.archive)).ino).toBe(ino);
}, 60_000);
