import { chmodSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { removeFolder } from "./removeFolder.ts";

const isRoot = process.getuid?.() === 0;
const NOBODY = 65534;
// Nothing is protected from root.
beforeEach(() => void (isRoot && process.seteuid?.(NOBODY)));
afterEach(() => void (isRoot && process.seteuid?.(0)));

test("folders that their programs have made read-only are removed", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "left-"));
  const inner = path.join(folder, "go/pkg/mod");
  mkdirSync(inner, { recursive: true });
  writeFileSync(path.join(inner, "a.go"), "");
  for (const place of [inner, path.dirname(inner)]) chmodSync(place, 0o500);
  await removeFolder(folder);
  expect(existsSync(folder)).toBe(false);
});
