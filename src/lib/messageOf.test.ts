/*
 * Gives messageOf caught values and checks what people would read: a bridge's prefix goes with
 * every "Error: " right behind it, while an "Error: " without that prefix stays.
 */
import { expect, it } from "vitest";
import { messageOf } from "./messageOf.ts";

it.each([
  [
    new Error("Error invoking remote method 'mail:send': Error: Error: No such recipient"),
    "No such recipient",
  ],
  [new Error("Error: kept"), "Error: kept"],
  [new TypeError("Failed to fetch"), "No answer came. Check the network connection, then try again."],
  [new TypeError("terminated"), "No answer came. Check the network connection, then try again."],
  ["a text", "a text"],
  [undefined, "undefined"],
])("%s says %s", (error, text) => expect(messageOf(error)).toBe(text));
