import {
  DEFAULT_FILE,
  DEFAULT_FOLDER,
  DEFAULT_FOLDER_OPENED,
  getIconForFile,
  getIconForFolder,
  getIconForOpenFolder,
} from "vscode-icons-js";

/** Icons that the set has renamed since its lookup was made. */
const RENAMED: Record<string, string> = {
  "file_type_webp.svg": "file_type_image.svg",
  "file_type_light_zeit.svg": "file_type_vercel.svg",
};

/** File name of the icon, in the bundle's folder `icons/`. */
export function iconFileFor(name: string, isDir = false, open = false): string {
  if (isDir) return open ? getIconForOpenFolder(name) : getIconForFolder(name);
  const icon = getIconForFile(name) ?? DEFAULT_FILE;
  return RENAMED[icon] ?? icon;
}

/** What to show when an icon can't be loaded. */
export const defaultIconFile = (isDir: boolean, open = false): string =>
  isDir ? (open ? DEFAULT_FOLDER_OPENED : DEFAULT_FOLDER) : DEFAULT_FILE;
