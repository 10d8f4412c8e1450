import { finished } from "node:stream/promises";
import { setImmediate as otherWork } from "node:timers/promises";
import { CsvError, parse } from "csv-parse";

export interface CsvRow {
  /** On which it begins: a value in quotation marks may hold line breaks. */
  line: number;
  cells: string[];
  /** Of the last row: why the rest of the file can't be read. */
  problem?: string;
}

const SEPARATORS = [",", ";", "\t"];
const count = (text: string, part: string): number => text.split(part).length - 1;

/** Whatever parts the names in the first line. */
export function findSeparator(text: string): string {
  const head = (/^[^\r\n]*/.exec(text.slice(0, PIECE))?.[0] ?? "").replace(/"[^"]*"/g, "");
  return SEPARATORS.reduce((best, next) => (count(head, next) > count(head, best) ? next : best));
}

const PIECE = 64 * 1024;
const MOST_COLUMNS = 2000;
/** In characters; a row is put together in memory. */
const LONGEST_ROW = 2 * 1024 * 1024;

/** Row by row. Empty lines are left out. */
export async function* readCsv(text: string): AsyncGenerator<CsvRow> {
  let rows: CsvRow[] = [];
  let lastLine = 0;
  /** In values; the parser takes each for a line of its own. */
  let returns = 0;
  const parser = parse({
    delimiter: findSeparator(text),
    bom: true,
    relax_column_count: true,
    relax_quotes: true,
    skip_empty_lines: true,
    max_record_size: LONGEST_ROW,
    // Rows that wait inside the parser would be lost when it fails at the end.
    on_record(cells: string[], { lines }) {
      if (cells.length > MOST_COLUMNS) throw new Error(`there are more than ${MOST_COLUMNS} columns`);
      const value = cells.join();
      returns += count(value, "\r");
      lastLine = lines - returns;
      rows.push({ line: lastLine - count(value, "\n"), cells });
      return null;
    },
  });
  const ended = finished(parser.resume()).then(
    () => null,
    (error: unknown) => error,
  );
  for (let at = 0; at < text.length; at += PIECE) {
    await new Promise((resolve) => parser.write(text.slice(at, at + PIECE), resolve));
    if (parser.destroyed) break;
    yield* rows;
    rows = [];
    await otherWork();
  }
  parser.end();
  const error = await ended;
  yield* rows;
  if (!(error instanceof Error)) return;
  const isOpen = error instanceof CsvError;
  const problem = isOpen ? "a quotation mark isn't closed, or the row is too long" : error.message;
  yield { line: lastLine + 1, cells: [], problem: `${problem}, so the rest can't be read` };
}
