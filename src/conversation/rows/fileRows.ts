/** Which row a changed file belongs to. */
import { baseName } from "../../lib/paths.ts";
import type { RowNode } from "./rowList.ts";
import type { ThreadRow } from "./types.ts";

/** By the last segment of the path. */
export type FileRows = Map<string, { path: string; node: RowNode }[]>;

const isAbsolute = (path: string) => /^(?:\/|[A-Za-z]:[\\/])/.test(path);

/** Tools are called with absolute and with relative paths, and their diffs name the file in the other way. */
export function isSameFile(a: string, b: string): boolean {
  const [one, other] = [a, b].map((path) => path.replace(/^(?:\.\/)+/, "")) as [string, string];
  if (one === other) return true;
  if (isAbsolute(one) === isAbsolute(other)) return false;
  const [absolute, relative] = isAbsolute(one) ? [one, other] : [other, one];
  return absolute.endsWith(`/${relative}`);
}

export function addFileRow(rows: FileRows, path: string, node: RowNode): void {
  const name = baseName(path);
  const others = (rows.get(name) ?? []).filter((entry) => !isSameFile(entry.path, path));
  rows.set(name, [...others, { path, node }]);
}

export const findFileRow = (rows: FileRows, path: string): RowNode | undefined =>
  rows.get(baseName(path))?.find((entry) => isSameFile(entry.path, path))?.node;

/** A write that failed, was refused or was cut off has changed nothing, unless a diff tells otherwise. */
export const hasWritten = ({ ok, unified }: ThreadRow): boolean => ok === true || unified !== undefined;
