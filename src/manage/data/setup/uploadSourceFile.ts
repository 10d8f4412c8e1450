/*
 * Turns a chosen file into text, settles the column mapping if the source has none, then uploads
 * the text.
 */
import type { DataSource, ObjectType, UploadResult } from "../../../lib/manage/data.ts";
import { updateDataSource, uploadSourceData } from "../client.ts";
import { chooseReading } from "./chooseReading.ts";
import { mapCsvHeaders, readCsvHeaders } from "./reading.ts";
import { readTable } from "./readTable.ts";

/** The first CSV file of a source decides which property takes which column. */
export async function uploadSourceFile(
  source: DataSource,
  type: ObjectType | undefined,
  file: File,
): Promise<UploadResult> {
  // Comes first: if the encoding can't be settled this throws, and nothing is saved or sent.
  const text = await readTable(new Uint8Array(await file.arrayBuffer()), chooseReading(source.id));
  // Anything not named .json counts as CSV, .tsv and .txt included.
  const isCsv = !/\.json$/i.test(file.name);
  if (isCsv && Object.keys(source.mapping).length === 0) {
    const mapping = mapCsvHeaders(readCsvHeaders(text), type?.properties ?? []);
    const { name, type_id } = source;
    // An empty mapping isn't saved, so the next CSV file gets another try.
    if (Object.keys(mapping).length > 0) {
      await updateDataSource(source.id, { name, kind: "upload", type_id, mapping }, source);
    }
  }
  return uploadSourceData(source.id, text, isCsv ? "text/csv" : "application/json");
}

/**
 * At most three errors are quoted, to keep the notice short.
 */
export const describeUpload = ({ created, updated, skipped, errors, unused = [] }: UploadResult): string =>
  `${created} created, ${updated} updated, ${skipped} skipped${
    errors.length > 0 ? ` — ${errors.slice(0, 3).join("; ")}` : ""
  }${unused.length > 0 ? ` · not used: ${unused.join(", ")}` : ""}`;
