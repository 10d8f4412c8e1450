/**
 * A folder is a computer and a path, and the window's roots name both: "/w/shop" lies on this computer,
 * "ssh://ada@devbox:2222/w/shop" on a host. So nothing that is kept by its root ever mixes the two.
 */
const ON_HOST = /^ssh:\/\/([^/]+)(.*)$/s;

/** `host` as the user knows it; "" is this computer. */
export const folderAddress = (host: string, path: string): string => (host ? `ssh://${host}${path}` : path);

/** The host that a folder or file lies on; "" for this computer. */
export const hostOfFolder = (address: string): string => ON_HOST.exec(address)?.[1] ?? "";

/** The path as programs on that computer know it. */
export function pathOnHost(address: string): string {
  const path = ON_HOST.exec(address)?.[2];
  return path === undefined ? address : path || "/";
}

/** The address of what a program has named that works in the folder. */
export const addressBeside = (root: string, path: string): string =>
  path.startsWith("/") ? folderAddress(hostOfFolder(root), path) : path;
