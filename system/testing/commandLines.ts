import { execFileSync } from "node:child_process";

/** Each program that runs on this computer: its number and its arguments. */
export const commandLines = (): string[] =>
  execFileSync("ps", ["-ewwo", "pid,args"], { encoding: "utf8", maxBuffer: 2 ** 28 }).split("\n");
