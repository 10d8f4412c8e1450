/** Brings the cloud's search index of a repository in line with the files of a folder. */
import { createHash } from "node:crypto";
import { lstatSync, readFileSync } from "node:fs";
import path from "node:path";
import { chunkForIndex, isIndexableFile } from "../../src/lib/codeChunks.ts";
import { decodeText } from "../workspace/encodings.ts";
import type { FileEnd, IndexCalls, IndexChunk } from "./indexCalls.ts";

const MAX_FILES = 20_000;
const MAX_TEXT = 192 * 1024;
/** Of a character. */
const MOST_BYTES = 3;
const BATCH_FILES = 50;
const BATCH_CHUNKS = 100;
const BATCH_TEXT = 500_000;
const BATCH_CUTS = 1000;

/** Paths that may have changed, folders among them; null: any. */
export type Changes = ReadonlySet<string> | null;

interface KnownFile {
  /** Of its chunks, as the index has them. */
  hashes: readonly string[];
  /** That the file had when they were sent. */
  stamp: string | null;
}

interface FileChange extends KnownFile {
  path: string;
  /** That the index lacks. */
  chunks: IndexChunk[];
}

/** A text that changes with the file; null where there is none. */
function stampOf(file: string): string | null {
  try {
    const stats = lstatSync(file);
    return stats.isFile() ? `${stats.mtimeMs} ${stats.size}` : null;
  } catch {
    return null;
  }
}

/** "" for what is no text, or far too long: there is nothing to find in it. */
function textOf(file: string): string {
  try {
    const isShort = lstatSync(file).size <= MAX_TEXT * MOST_BYTES;
    const text = isShort ? (decodeText(readFileSync(file)) ?? "") : "";
    return text.length > MAX_TEXT ? "" : text;
  } catch {
    return "";
  }
}

const isAt = (changes: ReadonlySet<string>, file: string): boolean => {
  for (let end = file.length; end > 0; end = file.lastIndexOf("/", end - 1))
    if (changes.has(file.slice(0, end))) return true;
  return false;
};

function* pieces<T>(items: readonly T[], size: number): Generator<T[]> {
  for (let at = 0; at < items.length; at += size) yield items.slice(at, at + size);
}

/** Parts the chunks into batches that one request may carry. */
function batchesOf(chunks: readonly IndexChunk[]): IndexChunk[][] {
  const batches: IndexChunk[][] = [];
  let size = Number.POSITIVE_INFINITY;
  for (const chunk of chunks) {
    const last = batches.at(-1);
    if (!last || last.length === BATCH_CHUNKS || size + chunk.content.length > BATCH_TEXT) {
      batches.push([chunk]);
      size = 0;
    } else last.push(chunk);
    size += chunk.content.length;
  }
  return batches;
}

/** Blocks its process while it reads: it has one of its own. */
export class FolderIndex {
  readonly #root: string;
  readonly #calls: IndexCalls;
  readonly #list: () => Promise<string[]>;
  readonly #known: Map<string, KnownFile>;

  private constructor(
    root: string,
    calls: IndexCalls,
    list: () => Promise<string[]>,
    known: [string, KnownFile][],
  ) {
    this.#root = root;
    this.#calls = calls;
    this.#list = list;
    this.#known = new Map(known);
  }

  /** The cloud itself says what it holds: another computer or another account may have sent less, or more. */
  static async open(root: string, calls: IndexCalls, list: () => Promise<string[]>): Promise<FolderIndex> {
    const files = await calls.files();
    return new FolderIndex(
      root,
      calls,
      list,
      files.map(({ path, hashes }) => [path, { hashes, stamp: null }]),
    );
  }

  get isEmpty(): boolean {
    return this.#known.size === 0;
  }

  /** Throws when the index didn't take everything; what is missing is sent by the next call for any changes. */
  async sync(changes: Changes): Promise<void> {
    const isKnown = changes !== null && [...changes].every((file) => this.#known.has(file));
    const files = isKnown ? [...changes] : await this.#listFiles();
    // An empty list rather means that the folder couldn't be read.
    if (files.length === 0) return;
    const gone = isKnown ? [] : this.#missingIn(files);
    const changed: [file: string, stamp: string][] = [];
    for (const file of files) {
      const known = this.#known.get(file);
      if (known?.stamp && changes && !isAt(changes, file)) continue;
      const stamp = stampOf(path.join(this.#root, file));
      if (stamp === null) gone.push(file);
      else if (known?.stamp !== stamp) changed.push([file, stamp]);
    }
    for (const batch of pieces(changed, BATCH_FILES))
      await this.#send(batch.map(([file, stamp]) => this.#changeOf(file, stamp)));
    await this.#cut(gone.filter((file) => this.#known.has(file)).map((file) => ({ path: file, chunks: 0 })));
    for (const file of gone) this.#known.delete(file);
  }

  async #listFiles(): Promise<string[]> {
    return (await this.#list()).filter(isIndexableFile).slice(0, MAX_FILES);
  }

  #missingIn(files: readonly string[]): string[] {
    const present = new Set(files);
    return [...this.#known.keys()].filter((file) => !present.has(file));
  }

  #changeOf(file: string, stamp: string): FileChange {
    const known = this.#known.get(file)?.hashes ?? [];
    const texts = chunkForIndex(textOf(path.join(this.#root, file)));
    const hashes = texts.map((text) => createHash("sha256").update(text).digest("hex"));
    const chunks = texts.flatMap((content, chunk_idx) => {
      const content_hash = hashes[chunk_idx] ?? "";
      return known[chunk_idx] === content_hash ? [] : [{ path: file, chunk_idx, content, content_hash }];
    });
    return { path: file, hashes, stamp, chunks };
  }

  async #send(changes: readonly FileChange[]): Promise<void> {
    for (const batch of batchesOf(changes.flatMap(({ chunks }) => chunks))) await this.#calls.upload(batch);
    const shorter = changes.filter(
      ({ path, hashes }) => hashes.length < (this.#known.get(path)?.hashes.length ?? 0),
    );
    await this.#cut(shorter.map(({ path, hashes }) => ({ path, chunks: hashes.length })));
    for (const { path, hashes, stamp } of changes) this.#known.set(path, { hashes, stamp });
  }

  async #cut(ends: readonly FileEnd[]): Promise<void> {
    for (const batch of pieces(ends, BATCH_CUTS)) await this.#calls.cut(batch);
  }
}
