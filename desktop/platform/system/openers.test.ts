/*
 * Checks `openExternal` on Linux against small shell scripts that play `xdg-open` and a browser.
 * Their folder leads PATH, so they are found before installed programs. An opener that keeps
 * running counts as success, while a failing one passes the address to the spare browser or,
 * without one, makes the call reject.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tempFolder } from "../../../system/testing/tempFolder.ts";
import { openExternal } from "./openers.ts";

let folder: string;
const program = (name: string, script: string) => {
  const file = path.join(folder, name);
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return file;
};
beforeEach(() => {
  folder = tempFolder();
  vi.stubEnv("PATH", `${folder}:/usr/bin:/bin`);
});
afterEach(() => vi.unstubAllEnvs());

test.runIf(process.platform === "linux")("an address is open though its browser goes on", async () => {
  // Goes on until the test is over.
  program("xdg-open", `while [ -e ${folder} ]; do sleep 0.2; done`);
  // The script gives no exit code in time, so this resolves once `openExternal` has waited its
  // 1500 ms.
  await openExternal("https://x.test/", null);
});

test.runIf(process.platform === "linux")(
  "where the system knows no browser, the spare one opens it",
  async () => {
    program("xdg-open", "exit 3");
    const seen = path.join(folder, "seen");
    // Written under another name and then moved, so that `seen` never exists half written: the
    // wait below looks only for its existence.
    const spare = program("spare", `echo "$@" > ${seen}.part; mv ${seen}.part ${seen}`);
    await openExternal("https://x.test/", [spare, "--flag"]);
    await vi.waitFor(() => expect(existsSync(seen)).toBe(true));
    expect(readFileSync(seen, "utf8")).toBe("--flag https://x.test/\n");
    await expect(openExternal("https://x.test/", null)).rejects.toThrow("no program that opens");
  },
);
