import { likelyEncodings, NO_TEXT } from "../../../lib/likelyEncodings.ts";
import type { DataSource, ObjectType, UploadResult } from "../../../lib/manage/data.ts";
import { updateDataSource, uploadSourceData } from "../client.ts";
import { mapCsvHeaders, readCsvHeaders } from "./reading.ts";

/** By the names that browsers know. */
const KNOWN_AS: Record<string, string> = { cp932: "shift_jis", cp949: "euc-kr" };

/** Spreadsheets write in the alphabet of their country. Read in another one, names would be stored as rubbish. */
export async function readTable(bytes: Uint8Array): Promise<string> {
  for (const encoding of ["utf-8", ...(await likelyEncodings(bytes))]) {
    try {
      const text = new TextDecoder(KNOWN_AS[encoding.toLowerCase()] ?? encoding, { fatal: true }).decode(
        bytes,
      );
      if (!NO_TEXT.test(text)) return text;
    } catch {
      // The next one may fit.
    }
  }
  throw new Error(
    "It can't be told in which encoding this file is written. Save it as UTF-8, then upload it again.",
  );
}

/** The first CSV file of a source decides which property takes which column. */
export async function uploadSourceFile(
  source: DataSource,
  type: ObjectType | undefined,
  file: File,
): Promise<UploadResult> {
  const text = await readTable(new Uint8Array(await file.arrayBuffer()));
  const isCsv = !/\.json$/i.test(file.name);
  if (isCsv && Object.keys(source.mapping).length === 0) {
    const mapping = mapCsvHeaders(readCsvHeaders(text), type?.properties ?? []);
    const { name, type_id } = source;
    if (Object.keys(mapping).length > 0) {
      await updateDataSource(source.id, { name, kind: "upload", type_id, mapping }, source);
    }
  }
  return uploadSourceData(source.id, text, isCsv ? "text/csv" : "application/json");
}

export const describeUpload = ({ created, updated, skipped, errors, unused = [] }: UploadResult): string =>
  `${created} created, ${updated} updated, ${skipped} skipped${
    errors.length > 0 ? ` — ${errors.slice(0, 3).join("; ")}` : ""
  }${unused.length > 0 ? ` · not used: ${unused.join(", ")}` : ""}`;
