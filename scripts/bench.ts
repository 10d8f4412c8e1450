/** Runs every benchmark, or those whose names hold the given words, one after another. */
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";

const words = process.argv.slice(2);
const files = readdirSync("bench").filter(
  (name) => name.endsWith(".ts") && (words.length === 0 || words.some((word) => name.includes(word))),
);
for (const file of files) {
  console.log(`\n— ${file}`);
  const { status } = spawnSync("node_modules/.bin/node", [`bench/${file}`], { stdio: "inherit" });
  // Figures depend on the machine: a missed goal is told, but never fails a build.
  if (status !== 0) console.log("(missed a goal or did not finish)");
}
