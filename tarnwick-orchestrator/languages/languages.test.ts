import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;

beforeAll(async () => {
  folders = testFolders();
  writeFileSync(path.join(folders.root, "tsconfig.json"), "{}");
  writeFileSync(path.join(folders.root, "price.ts"), "/** In cents. */\nexport const price = 5;\n");
  ({ client, stop } = await startTestService(folders));
});
afterAll(async () => {
  await stop();
  folders.remove();
});

test("the server for TypeScript answers about text that isn't saved", async () => {
  expect(await client.json("/v1/lsp/health?lang=typescript")).toEqual({ available: true });
  expect(await client.json("/v1/lsp/health?lang=cobol")).toEqual({ available: false });
  const text = 'import { price } from "./price.ts";\nconst 你 = "🙂", total = price * 2;\n';
  const place = {
    lang: "typescript",
    path: "shop.ts",
    text,
    line: 1,
    character: text.split("\n")[1]?.indexOf("price"),
  };
  expect(await client.json("/v1/lsp/hover", place)).toMatchObject({
    contents: expect.stringContaining("In cents."),
  });
  expect(await client.json("/v1/lsp/definition", place)).toEqual([
    { path: "price.ts", line: 1, character: 13 },
  ]);
  const own = { ...place, line: 1, character: 6 };
  expect(await client.json("/v1/lsp/definition", own)).toEqual([{ path: "", line: 1, character: 6 }]);
  const edit = JSON.stringify(await client.json("/v1/lsp/rename", { ...place, new_name: "cost" }));
  expect(edit).toContain('"newText":"cost"');
  expect(await client.json("/v1/lsp/hover", { ...place, line: 2, character: 0 })).toBeNull();
});
