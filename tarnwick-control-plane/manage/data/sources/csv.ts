import { finished } from "node:stream/promises";
import { CsvError, parse } from "csv-parse";

export interface CsvRow {
  /** On which it begins: a value in quotation marks may hold line breaks. */
  line: number;
  /** Null when a quotation mark is never closed: nobody knows then what the rest of the file says. */
  cells: string[] | null;
}

const SEPARATORS = [",", ";", "\t"];
const count = (text: string, part: string): number => text.split(part).length - 1;

/** Whatever parts the names in the first line. */
function findSeparator(text: string): string {
  const head = (/^[^\r\n]*/.exec(text)?.[0] ?? "").replace(/"[^"]*"/g, "");
  return SEPARATORS.reduce((best, next) => (count(head, next) > count(head, best) ? next : best));
}

const PIECE = 64 * 1024;

/** Row by row. Empty lines are left out. */
export async function* readCsv(text: string): AsyncGenerator<CsvRow> {
  let rows: CsvRow[] = [];
  let lastLine = 0;
  const parser = parse({
    delimiter: findSeparator(text),
    bom: true,
    relax_column_count: true,
    relax_quotes: true,
    skip_empty_lines: true,
    // Rows that wait inside the parser would be lost when it fails at the end.
    on_record(cells: string[], { lines }) {
      lastLine = lines;
      rows.push({ line: lines - cells.reduce((sum, cell) => sum + count(cell, "\n"), 0), cells });
      return null;
    },
  });
  const ended = finished(parser.resume()).then(
    () => null,
    (error: unknown) => error,
  );
  for (let at = 0; at < text.length; at += PIECE) {
    await new Promise((resolve) => parser.write(text.slice(at, at + PIECE), resolve));
    yield* rows;
    rows = [];
  }
  parser.end();
  const error = await ended;
  yield* rows;
  if (error instanceof CsvError && error.code === "CSV_QUOTE_NOT_CLOSED") {
    yield { line: lastLine + 1, cells: null };
  } else if (error) throw error;
}
