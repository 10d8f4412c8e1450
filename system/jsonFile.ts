import { readFile, rename } from "node:fs/promises";
import { writeFileAtomic } from "./atomicFile.ts";
import { createSerial } from "./serial.ts";

/** A small JSON file that is always read and replaced whole. */
export interface JsonFile<T> {
  /** The empty value when the file is missing or unreadable. */
  read(): Promise<T>;
  /** One update at a time; `change` answers the new value, or null to leave the file as it is. */
  update(change: (value: T) => T | null): Promise<void>;
}

export interface JsonFileOptions<T> {
  empty: () => T;
  isValid: (value: unknown) => value is T;
  mode: number;
}

/**
 * A file that exists but can't be read is never written over: what it holds may still be rescued, so it is
 * first moved to `<file>.corrupt-<ms>`, and when that fails the update fails.
 */
export function createJsonFile<T>(file: string, options: JsonFileOptions<T>): JsonFile<T> {
  const inOrder = createSerial();

  async function load(): Promise<{ value: T; damaged: boolean }> {
    try {
      const value: unknown = JSON.parse(await readFile(file, "utf8"));
      if (options.isValid(value)) return { value, damaged: false };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT")
        return { value: options.empty(), damaged: false };
    }
    return { value: options.empty(), damaged: true };
  }

  return {
    read: async () => (await load()).value,
    update: (change) =>
      inOrder(file, async () => {
        const { value, damaged } = await load();
        const next = change(value);
        if (next === null) return;
        if (damaged) await rename(file, `${file}.corrupt-${Date.now()}`);
        await writeFileAtomic(file, JSON.stringify(next, null, 2), { mode: options.mode });
      }),
  };
}
