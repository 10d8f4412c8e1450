/** Puts the browser builds that live previews load into the bundle, as `canvas/<name>.js`. */
import { readFileSync } from "node:fs";
import path from "node:path";
import type { Plugin } from "vite";

/**
 * The keys become file names and addresses, the values are paths below `node_modules`.
 */
const LIBRARIES: Record<string, string> = {
  react: "canvas-react/umd/react.production.min.js",
  "react-dom": "canvas-react-dom/umd/react-dom.production.min.js",
  babel: "@babel/standalone/babel.min.js",
  mermaid: "mermaid/dist/mermaid.min.js",
};

const readLibrary = (file: string) =>
  readFileSync(path.join(import.meta.dirname, "../node_modules", file), "utf8");

/** For canvases that are shown outside of the application. */
export function canvasLibrary(name: string): string | undefined {
  // Without `hasOwn`, a name such as "constructor" would find what each object inherits. Unknown
  // names give undefined.
  const file = Object.hasOwn(LIBRARIES, name) ? LIBRARIES[name] : undefined;
  return file && readLibrary(file);
}

export function canvasLibraries(): Plugin {
  return {
    name: "canvas-libraries",
    // For a build, each library is copied in whole. One that isn't installed makes the read throw,
    // which ends the build.
    generateBundle() {
      for (const [name, file] of Object.entries(LIBRARIES)) {
        this.emitFile({ type: "asset", fileName: `canvas/${name}.js`, source: readLibrary(file) });
      }
    },
    configureServer(server) {
      // The server takes "/canvas" off before it calls this, so `/canvas/react-dom.js` arrives as
      // `/react-dom.js` and gives "react-dom". What doesn't fit goes on to the next handler.
      server.middlewares.use("/canvas", (request, response, next) => {
        const file = LIBRARIES[/^\/([\w-]+)\.js$/.exec(request.url ?? "")?.[1] ?? ""];
        if (!file) return next();
        response.setHeader("content-type", "text/javascript");
        response.end(readLibrary(file));
      });
    },
  };
}
