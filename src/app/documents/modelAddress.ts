/** Files as the code editor names its texts, and back. */
import type { Uri } from "monaco-editor";
import { absolutePathOf, type FilePlace } from "../../services/workspace/index.ts";

const ADDRESS = /^([a-z]+):\/\/([^/]*)(.*)$/s;

/** Made from its parts: a file's name may hold what means something in an address, such as "#". */
export function uriOfFile(uri: typeof Uri, place: FilePlace): Uri {
  const address = absolutePathOf(place, place.root);
  const [, scheme, authority, path] = ADDRESS.exec(address) ?? [];
  return scheme ? uri.from({ scheme, authority: authority ?? "", path: path ?? "" }) : uri.file(address);
}

export const fileOfUri = ({ scheme, authority, path }: Uri): string =>
  scheme === "file" ? path : `${scheme}://${authority}${path}`;
