/** Puts the images of the file-type icon set into the bundle, as `icons/<name>.svg`. */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

/**
 * The outer width and height hold for each icon that doesn't bring its own.
 */
interface IconSet {
  icons: Record<string, { body: string; width?: number; height?: number }>;
  width: number;
  height: number;
}

const readIcons = () =>
  JSON.parse(
    readFileSync(fileURLToPath(import.meta.resolve("@iconify-json/vscode-icons/icons.json")), "utf8"),
  ) as IconSet;

function drawIcon(set: IconSet, name: string): string | null {
  const icon = set.icons[name];
  if (!icon) return null;
  // Width and height fall back separately: in a set of 32 by 32, an icon that only says width 16
  // gets the viewBox "0 0 16 32".
  const { body, width = set.width, height = set.height } = icon;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`;
}

export function fileIcons(): Plugin {
  return {
    name: "file-icons",
    generateBundle() {
      const set = readIcons();
      for (const name of Object.keys(set.icons)) {
        // File names have underscores where the set has hyphens: "file-type-x" becomes
        // `icons/file_type_x.svg`. The server below turns this round, so both places must change
        // together.
        const fileName = `icons/${name.replaceAll("-", "_")}.svg`;
        this.emitFile({ type: "asset", fileName, source: drawIcon(set, name) ?? "" });
      }
    },
    configureServer(server) {
      // The set is parsed once, when the server starts, and kept for all requests; a newly
      // installed set shows after a restart.
      const set = readIcons();
      server.middlewares.use("/icons", (request, response, next) => {
        const name = /^\/(\w+)\.svg$/.exec(request.url ?? "")?.[1]?.replaceAll("_", "-");
        const icon = name && drawIcon(set, name);
        if (!icon) return next();
        response.setHeader("content-type", "image/svg+xml");
        response.end(icon);
      });
    },
  };
}
