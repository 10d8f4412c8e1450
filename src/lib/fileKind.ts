/*
 * Decides by a file's extension alone how to show it, without reading its content.
 */
import { baseName } from "./paths.ts";

export type FileKind = "pdf" | "image" | "audio" | "video" | "binary" | "code";

const EXTENSIONS: Record<Exclude<FileKind, "code">, string> = {
  pdf: "pdf",
  image: "png jpg jpeg gif webp svg bmp ico avif apng tif tiff",
  audio: "mp3 wav ogg oga flac aac m4a",
  video: "mp4 m4v webm mov mkv avi",
  binary:
    "zip gz tgz tar rar 7z woff woff2 ttf otf eot wasm exe dll so dylib bin dat class o a node sqlite db pyc",
};
/**
 * The lists turned round, from extension to kind. An extension in two of them would get the later
 * kind.
 */
const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) =>
    list.split(" ").map((extension) => [extension, kind as FileKind]),
  ),
);

/** How a file is shown; "code" for everything that opens as text. */
export function fileKind(path: string): FileKind {
  const name = baseName(path);
  const extension = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  // Without a dot, `lastIndexOf` gives -1 and the whole name passes for the extension: a file
  // named "bin" would be "binary" but for the first check.
  return (name.includes(".") && KINDS.get(extension)) || "code";
}

export const isCodeFile = (path: string): boolean => fileKind(path) === "code";
