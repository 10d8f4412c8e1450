/** Puts the marks of known services into the bundle, as `mcp/<id>.svg`. */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";
import { KNOWN_BRANDS } from "../src/services/mcp/knownBrands.ts";

function readMark(id: string): string | null {
  // An unknown id and a brand without a mark both end as null. A mark that the icon package
  // doesn't have throws instead.
  const name = Object.hasOwn(KNOWN_BRANDS, id) && KNOWN_BRANDS[id]?.mark;
  if (!name) return null;
  return readFileSync(fileURLToPath(import.meta.resolve(`simple-icons/icons/${name}.svg`)), "utf8");
}

export function connectorMarks(): Plugin {
  return {
    name: "connector-marks",
    generateBundle() {
      for (const id of Object.keys(KNOWN_BRANDS)) {
        const source = readMark(id);
        // Brands without a mark get no file, so their absence doesn't stop a build.
        if (source) this.emitFile({ type: "asset", fileName: `mcp/${id}.svg`, source });
      }
    },
    configureServer(server) {
      server.middlewares.use("/mcp", (request, response, next) => {
        // Here the path has already lost its "/mcp". The mark is read anew for each request, by
        // the same function as in a build, so both give the same image.
        const mark = readMark(/^\/([\w-]+)\.svg$/.exec(request.url ?? "")?.[1] ?? "");
        if (!mark) return next();
        response.setHeader("content-type", "image/svg+xml");
        response.end(mark);
      });
    },
  };
}
