/*
 * Checks with real folders that the scheme handler goes on reading the bundle that holds this
 * process's note, after that bundle has been moved to `.cache/former` and another has taken its
 * place.
 */
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../system/testing/tempFolder.ts";
import { createAppSchemeHandler, noteBundleUser } from "./appScheme.ts";

test("an application gets the page that it began with, however often another is built", async () => {
  const root = tempFolder();
  const bundle = path.join(root, "dist");
  const build = (name: string) => {
    mkdirSync(bundle);
    writeFileSync(path.join(bundle, "index.html"), name);
    writeFileSync(path.join(bundle, `${name}.js`), name);
  };
  build("first");
  await noteBundleUser(bundle);
  const read = createAppSchemeHandler(bundle, (html) => `<${html}>`);
  const bodyOf = async (url: string) => `${(await read(url))?.body ?? "nothing"}`;

  for (const [time, next] of ["second", "third"].entries()) {
    const former = path.join(root, ".cache/former", `${time}`);
    mkdirSync(path.dirname(former), { recursive: true });
    // The note in `users` moves along with the folder, and by it the handler finds the bundle
    // again.
    renameSync(bundle, former);
    build(next);
    expect(await bodyOf("app://bundle/")).toBe("<first>");
    expect(await bodyOf("app://bundle/first.js")).toBe("first");
    // In the second round `former/1` holds `second`, which is looked at before `former/0` but
    // passed over for want of a note.
    expect(await bodyOf(`app://bundle/${next}.js`)).toBe("nothing");
  }
});
