/*
 * Checks how commands are shortened for a sentence: folders go first, then the end of the line,
 * then whole commands beyond the third.
 */
import { expect, test } from "vitest";
import { nameCommands } from "./runningCommands.ts";

const NODE = "/home/ada/.nvm/versions/node/v22.1.0/bin/node";
const SHOP = "/home/ada/projects/shop";

// The jest line would still have 69 characters, over the limit of 60, so its config path loses its
// folder too; "--log /tmp/shop.log" fits and stays. A lone "/" is never shortened.
test.each([
  [`${NODE} ${SHOP}/node_modules/.bin/vite --port 3000`, "node vite --port 3000"],
  [`${NODE} --inspect ${SHOP}/server.js --log /tmp/shop.log`, "node --inspect server.js --log /tmp/shop.log"],
  [
    `${NODE} ./node_modules/.bin/jest -c ${SHOP}/packages/checkout/jest.config.ts`,
    "node jest -c jest.config.ts",
  ],
  ["rsync -a /home/ada/photos /media/disk/photos", "rsync -a photos /media/disk/photos"],
  ["python3 -m http.server 8000", "python3 -m http.server 8000"],
  ["npx @shop/seed --all", "npx @shop/seed --all"],
  ["find / -name lamp.ts", "find / -name lamp.ts"],
  [`echo ${"a".repeat(60)}`, `echo ${"a".repeat(54)}…`],
])("%s is named as the user knows it", (command, name) => {
  expect(nameCommands([command])).toEqual([`“${name}”`]);
});

test("three of many are named", () => {
  expect(nameCommands(["a", "b", "c", "d", "e"])).toEqual(["“a”", "“b”", "“c”", "2 more"]);
});
