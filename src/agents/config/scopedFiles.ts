/**
 * Configuration that a user keeps in the home folder and a project in its own: the same file name in the
 * application's folder and in the one that another editor uses.
 */
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { readFile } from "../../services/orchestrator/index.ts";

export type ConfigSource = "user" | "project";
export interface ScopedFile {
  source: ConfigSource;
  /** As shown: `~/…` for the user's, relative to the folder for the project's. */
  path: string;
  text: string;
}

export const CONFIG_FOLDERS = [".tarnwick", ".cursor"] as const;

export async function readScopedFiles(name: string, folder: string): Promise<ScopedFile[]> {
  const userFs = getDesktopBridge()?.userFs;
  const isFolder = folder !== "" && !folder.startsWith("github://");
  const read = async (source: ConfigSource, path: string): Promise<ScopedFile | null> => {
    const text =
      source === "user"
        ? await userFs?.read(path).catch(() => null)
        : await readFile(path, folder).then(
            (file) => file.content,
            () => null,
          );
    return typeof text === "string" ? { source, path: source === "user" ? `~/${path}` : path, text } : null;
  };
  const files = await Promise.all([
    ...CONFIG_FOLDERS.map((dir) => read("user", `${dir}/${name}`)),
    ...(isFolder ? CONFIG_FOLDERS.map((dir) => read("project", `${dir}/${name}`)) : []),
  ]);
  return files.filter((file) => file !== null);
}
