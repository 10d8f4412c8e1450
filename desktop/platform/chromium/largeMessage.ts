/**
 * Messages that are too large for the debugging protocol: it holds up the page a fifth of a second for 700 KB, and a
 * hundred megabytes end the connection. They reach the page as a file, in which long texts stand as they are.
 */
import { randomUUID } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { LONG_TEXT_KEY, type ShellMessage } from "./pageScript.ts";

const LARGE = 128 * 1024;
const LONG_TEXT = 1024;

export interface MeasuredMessage {
  /** Characters as JSON, without the long texts. */
  size: number;
  message: ShellMessage;
  /** What the file holds: the message as JSON, then the texts that were taken out of it. Absent for small ones. */
  parts?: string[];
}

export function measureMessage(message: ShellMessage): MeasuredMessage {
  const texts: string[] = [];
  let length = 0;
  const json = JSON.stringify(message, (_key, value) => {
    if (typeof value !== "string" || value.length <= LONG_TEXT) return value;
    length += value.length;
    return { [LONG_TEXT_KEY]: texts.push(value) };
  });
  if (json.length + length > LARGE) return { size: json.length, message, parts: [json, ...texts] };
  // Halves of characters, left by cutting a text, are more than the protocol can carry.
  const repair = (_key: string, value: unknown) => (typeof value === "string" ? value.toWellFormed() : value);
  const isWhole = !/\\ud[89a-f]/.test(json) && texts.every((text) => text.isWellFormed());
  return {
    size: json.length + length,
    message: isWhole ? message : JSON.parse(JSON.stringify(message, repair)),
  };
}

/** In the browser's own folder, which it can read however it was installed. */
const folderIn = (profile: string) => path.join(profile, "messages");

/** A shell that was killed may have left some behind. */
export const removeOldMessages = (profile: string): Promise<void> =>
  rm(folderIn(profile), { recursive: true, force: true });

/** Answers where each part ends, in bytes. The caller removes the file. */
export async function writeParts(
  profile: string,
  parts: string[],
): Promise<{ file: string; ends: number[] }> {
  const folder = folderIn(profile);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const file = path.join(folder, randomUUID());
  const data = parts.map((part) => Buffer.from(part));
  let end = 0;
  const ends = data.map((part) => (end += part.length));
  await writeFile(file, data, { flag: "wx", mode: 0o600 });
  return { file, ends };
}
