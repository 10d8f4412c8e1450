/*
 * Encodes short tables and checks that readTable gives back the same text. Some must be recognised
 * without a question; for others a question is allowed, as long as the right reading is among
 * those offered.
 */
import iconv from "iconv-lite";
import { expect, test } from "vitest";
import { type Reading, readTable } from "./readTable.ts";

/**
 * Passed as choose where no question is expected: being called fails the read.
 */
const notAsked = async (): Promise<Reading | undefined> => {
  throw new Error("asked");
};

test.each([
  ["utf-8", "Kunde;Ort\nMüller;Köln\n"],
  ["utf-16le", "Kunde\tOrt\nMüller\tKöln\n"],
  ["cp932", "顧客,都市\n日本自動車株式会社,東京\n株式会社山田製作所,大阪\n"],
  ["windows-1251", "Клиент;Город\nООО Ромашка;Москва\nЗАО Берёза;Новосибирск\n"],
])("a table in %s is read without a question", async (encoding, text) => {
  // The UTF-16 case gets a byte order mark, which isn't part of the decoded text.
  const bytes = iconv.encode(text, encoding, { addBOM: encoding.startsWith("utf-16") });
  expect(await readTable(bytes, notAsked)).toBe(text);
});

test.each([
  ["windows-1252", "id;name\n1;Müller & Söhne\n2;Société Générale\n3;Muñoz\n"],
  ["windows-1252", "id;name\n1;Hélène\n"],
  ["windows-1250", "id;name\n1;Łukasz Żółć\n"],
  ["windows-1250", "id;name\n1;Dvořák Jiří\n2;Škoda\n"],
  ["windows-1254", "id;name\n1;Şükrü Çağlar\n2;Yılmaz\n"],
  ["windows-1255", "id;name\n1;דנה כהן\n"],
  ["cp932", "id,name\n1,東\n"],
])("a table in %s is never stored as something else: %j", async (encoding, text) => {
  // Whoever is asked sees the right one among the first.
  const choose = async (readings: readonly Reading[]) => {
    // Samples must differ from one another, or the person asked couldn't tell the readings apart.
    expect(new Set(readings.map(({ sample }) => sample)).size).toBe(readings.length);
    return readings.slice(0, 5).find((reading) => reading.text === text);
  };
  expect(await readTable(iconv.encode(text, encoding), choose)).toBe(text);
});

test("a file that is no text, or that nobody can read, is refused", async () => {
  // Steps of 7 run through all 256 byte values. Index 19 gives 133, which can't follow 126 in
  // UTF-8, so that reading fails early.
  const noText = Uint8Array.from({ length: 400 }, (_, index) => (index * 7) % 256);
  await expect(readTable(noText, notAsked)).rejects.toThrow(/UTF-8/);
  // One character is too little to tell by; answering undefined stands for "None" and must lead to
  // the same refusal.
  const few = iconv.encode("id,name\n1,東\n", "cp932");
  await expect(readTable(few, async () => undefined)).rejects.toThrow(/UTF-8/);
});
