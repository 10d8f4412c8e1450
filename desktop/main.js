/**
 * Where the application begins. Compiling took half of every start, so compiled code is kept for the next one;
 * in a read-only folder nothing is. This file is JavaScript because Node loads its TypeScript compiler for an
 * entry file that isn't.
 */
import { enableCompileCache } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";

enableCompileCache(path.join(import.meta.dirname, "../.cache/compiled"));
// Named by whoever has just seen to it that the build is no older than the sources. It counts for this start only.
const programs = process.env.TARNWICK_PROGRAMS;
delete process.env.TARNWICK_PROGRAMS;
const shell = programs ? pathToFileURL(path.join(programs, "desktop.js")).href : "./main.ts";
const { start } = await import(shell);
await start(programs);
