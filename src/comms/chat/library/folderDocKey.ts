const MAX_KEY = 64;
const MAX_NAME = 40;

/** The same file of the same folder always gets this key, so that adding the folder again replaces it. */
export function folderDocKey(path: string): string {
  const name = (path.split("/").pop() ?? "").replace(/[^\w.-]/g, "_").slice(0, MAX_NAME);
  return `f-${fnv1a(path).toString(16)}-${name}`.slice(0, MAX_KEY);
}

/** 32 bits, over UTF-16 code units. */
function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  }
  return hash >>> 0;
}
