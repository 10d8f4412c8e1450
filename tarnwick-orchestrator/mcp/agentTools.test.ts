/*
 * Feeds `readResult` the same bytes in both shapes a tool may answer with, and expects the same
 * pictures or text from each.
 */
import { expect, test } from "vitest";
import { readResult } from "./agentTools.ts";

const base64 = (data: string, encoding: BufferEncoding = "utf8") =>
  Buffer.from(data, encoding).toString("base64");
/**
 * These bytes open as a JPEG does, while the case declares `image/png`: the expected `image/jpeg`
 * can only come from the data.
 */
const JPEG = base64("ffd8ffe000104a464946", "hex");
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg"/>';

test.each([
  ["a picture by its own kind", "image/png", JPEG, { images: [{ media_type: "image/jpeg", data: JPEG }] }],
  ["a drawing as its text", "image/svg+xml", base64(DRAWING), { output: DRAWING, images: [] }],
  ["a text that came as bytes", "text/plain", base64("Grüße"), { output: "Grüße", images: [] }],
  [
    "nothing of another kind",
    "image/bmp",
    base64("424d0000", "hex"),
    { output: expect.stringContaining("image/bmp, which can't be shown here"), images: [] },
  ],
])("a tool's answer gives the model %s", (_, mimeType, data, expected) => {
  // An embedded resource carries its bytes as `blob`, where an image has `data`.
  const resource = { uri: "test://file", mimeType, blob: data };
  expect(readResult({ content: [{ type: "image", mimeType, data }] })).toMatchObject(expected);
  expect(readResult({ content: [{ type: "resource", resource }] })).toMatchObject(expected);
});
