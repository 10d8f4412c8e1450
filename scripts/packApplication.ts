/**
 * Packs the application's own programs into few files: they start sooner than from hundreds.
 * Usage: node scripts/packApplication.ts <folder>
 */
import { mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "rolldown";
import { bundle } from "./bundle.ts";

const ROOT = path.resolve(import.meta.dirname, "..");
const PROGRAMS: Record<string, string> = {
  desktop: "desktop/main.ts",
  "tarnwick-orchestrator": "tarnwick-orchestrator/main.ts",
  "tarnwick-control-plane": "tarnwick-control-plane/main.ts",
  gitProcedure: "tarnwick-orchestrator/git/procedure.ts",
  // Threads of theirs.
  search: "tarnwick-control-plane/search/searchThread.ts",
  telemetry: "tarnwick-control-plane/manage/observability/telemetry/thread.ts",
  limitedWork: "system/limitedWorkThread.ts",
};

const [folder] = process.argv.slice(2);
if (!folder) throw new Error("Name the folder to write to.");
const target = path.resolve(folder);

const PLACES = /\bnew URL\("(\.\/\w+\.ts)", import\.meta\.url\)|\bimport\.meta\.(url|filename|dirname)\b/g;

/** Texts, packages and other programs are found beside the sources, so packed code still says that it lies there. */
function sourcePlaces(id: string): Record<string, string> {
  const source = path.relative(target, id);
  const resolve = (file: string) =>
    `process.getBuiltinModule("node:path").resolve(import.meta.dirname, ${JSON.stringify(file)})`;
  return {
    url: `new URL(${JSON.stringify(source)}, import.meta.url).href`,
    filename: resolve(source),
    dirname: resolve(path.dirname(source)),
  };
}

const ownPlaces: Plugin = {
  name: "own-places",
  // The library's native code lies beside it.
  resolveId: { filter: { id: /^ssh2$/ }, handler: (id) => ({ id, external: true }) },
  transform: {
    filter: { code: /\bimport\.meta\b/ },
    handler(code, id) {
      const places = sourcePlaces(id);
      return code.replace(PLACES, (found: string, file: string | undefined, place: string) => {
        if (!file) return places[place] ?? found;
        const source = path.relative(ROOT, path.resolve(id, "..", file));
        const packed = Object.keys(PROGRAMS).find((name) => PROGRAMS[name] === source);
        return packed ? `new URL("./${packed}.js", import.meta.url)` : `new URL("${file}", ${places.url})`;
      });
    },
  },
};

const made = `${target}-new`;
rmSync(made, { recursive: true, force: true });
const input = Object.entries(PROGRAMS).map(([name, file]) => [name, path.join(ROOT, file)]);
await bundle(Object.fromEntries(input), { dir: made }, [ownPlaces]);
mkdirSync(target, { recursive: true });
// The programs come last: whoever starts one finds its parts.
const isProgram = (file: string) => path.parse(file).name in PROGRAMS;
const files = readdirSync(made).sort((a, b) => Number(isProgram(a)) - Number(isProgram(b)));
for (const file of files) renameSync(path.join(made, file), path.join(target, file));
rmSync(made, { recursive: true });
