import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import type { SchemeResponse } from "./platform/types.ts";

const CONTENT_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".md": "text/markdown; charset=utf-8",
  ".wasm": "application/wasm",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".mp4": "video/mp4",
  ".pdf": "application/pdf",
};

const NOT_FOUND: SchemeResponse = {
  status: 404,
  headers: { "Content-Type": "text/plain" },
  body: "Not found",
};

/** The file behind an `app:` address; null when the address leads out of the bundle or cannot be decoded. */
export function bundleFile(bundleFolder: string, url: string): string | null {
  let wanted: string;
  try {
    wanted = decodeURIComponent(new URL(url).pathname);
  } catch {
    return null;
  }
  if (wanted.includes("\0")) return null;
  if (wanted === "" || wanted === "/") wanted = "/index.html";
  const file = path.resolve(bundleFolder, `.${path.sep}${wanted}`);
  return file.startsWith(path.resolve(bundleFolder) + path.sep) ? file : null;
}

/** Where the build puts bundles that an application may still be using; it removes those without users. */
const formerBundlesOf = (bundleFolder: string) => path.join(bundleFolder, "..", ".cache", "former");

const noteIn = (bundle: string) => path.join(bundle, "users", String(process.pid));

/** As long as this process lives, the bundle that it began with stays. */
export async function noteBundleUser(bundleFolder: string): Promise<void> {
  const note = noteIn(bundleFolder);
  // In an installed application nobody may write there, nor build.
  await mkdir(path.dirname(note))
    .catch(() => undefined)
    .then(() => writeFile(note, ""))
    .catch(() => undefined);
}

/**
 * The bundle that this process began with, wherever a build has put it since: a page of another version would ask the
 * shell for things that it doesn't know.
 */
async function findOwnBundle(bundleFolder: string): Promise<string> {
  const former = formerBundlesOf(bundleFolder);
  const names = await readdir(former).catch(() => []);
  // The newest first: this process may bear the number of an earlier one.
  const newestFirst = names.sort().reverse();
  const folders = [bundleFolder, ...newestFirst.map((name) => path.join(former, name))];
  return folders.find((folder) => existsSync(noteIn(folder))) ?? bundleFolder;
}

/** Answers `app:` requests from the UI bundle; `transformIndex` may add to the page itself. */
export function createAppSchemeHandler(bundleFolder: string, transformIndex: (html: string) => string) {
  return async (url: string): Promise<SchemeResponse | null> => {
    const file = bundleFile(bundleFolder, url);
    if (!file) return NOT_FOUND;
    try {
      const part = path.relative(bundleFolder, file);
      const read = async () => readFile(path.join(await findOwnBundle(bundleFolder), part));
      // The folder may just be moving.
      const body = await read().catch(read);
      const headers = {
        "Content-Type": CONTENT_TYPES[path.extname(file).toLowerCase()] ?? "application/octet-stream",
      };
      const isIndex = file === path.resolve(bundleFolder, "index.html");
      return { status: 200, headers, body: isIndex ? transformIndex(body.toString("utf8")) : body };
    } catch {
      return null;
    }
  };
}
