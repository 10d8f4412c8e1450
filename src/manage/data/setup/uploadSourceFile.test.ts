/*
 * Expects tables in five encodings to come back from readTable as the exact text they were made
 * from, and bytes that are no text to be rejected.
 */
import iconv from "iconv-lite";
import { expect, test } from "vitest";
import { readTable } from "./uploadSourceFile.ts";

const CUSTOMERS = {
  "utf-8": "Kunde;Ort\nMüller;Köln\n",
  "utf-16le": "Kunde\tOrt\nMüller\tKöln\n",
  "windows-1252": "Kunde;Ort\nMüller & Söhne;Köln\nGrüße GmbH;Düsseldorf\n",
  cp932: "顧客,都市\n日本自動車株式会社,東京\n株式会社山田製作所,大阪\n",
  "windows-1251": "Клиент;Город\nООО Ромашка;Москва\nЗАО Берёза;Новосибирск\n",
};
test.each(Object.entries(CUSTOMERS))(
  "a table that a spreadsheet has written in %s",
  async (encoding, text) => {
    // Only UTF-16 is written with a byte order mark.
    expect(await readTable(iconv.encode(text, encoding, { addBOM: encoding.startsWith("utf-16") }))).toBe(
      text,
    );
  },
);

test("a file that is no text is refused", async () => {
  // The message is matched by "UTF-8" alone, so its wording may change around that.
  await expect(readTable(Uint8Array.from({ length: 400 }, (_, index) => (index * 7) % 256))).rejects.toThrow(
    /UTF-8/,
  );
});
