/*
 * Sends small functions, held in a module written as a "data:" address, through createLimitedWork.
 * It checks the three ways that work can end: with an answer, with the function's own message, or
 * with `tooMuch`.
 */
import { expect, it } from "vitest";
import { createLimitedWork } from "./limitedWork.ts";

const source = `
  export const double = ({ n }) => ({ n: 2 * n });
  export const fail = () => { throw new Error("no number") };
  export const spin = () => { for (;;); };
  export const hoard = () => { for (const all = []; ; ) all.push(new Array(1e6).fill(0)); };`;
const module = new URL(`data:text/javascript,${encodeURIComponent(source)}`);
const work = (name: string, limitMs = 60_000) =>
  createLimitedWork(module, name, { limitMs, tooMuch: "too much" });

it("answers or fails as the function does", async () => {
  expect(await work("double")({ n: 2 })).toEqual({ n: 4 });
  await expect(work("fail")({})).rejects.toThrow("no number");
});

it("ends what would never end, or would take all memory", async () => {
  await expect(work("spin", 500)({})).rejects.toThrow("too much");
  // This one keeps the full minute, so that its memory runs out first.
  await expect(work("hoard")({})).rejects.toThrow("too much");
});
