/**
 * Where the application begins. Compiling took half of every start, so compiled code is kept for the next one;
 * in a read-only folder nothing is. This file is JavaScript because Node loads its TypeScript compiler for an
 * entry file that isn't.
 */
import { enableCompileCache } from "node:module";
import path from "node:path";

enableCompileCache(path.join(import.meta.dirname, "../.cache/compiled"));
await import("./main.ts");
