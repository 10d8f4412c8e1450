/** Every change in a folder, by whoever made it, as language servers want to hear of it. */
import { existsSync, type FSWatcher, watch } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { FileChangeType, type FileEvent } from "vscode-languageserver-protocol/node";

const TYPES: Record<"create" | "update" | "delete", FileChangeType> = {
  create: FileChangeType.Created,
  update: FileChangeType.Changed,
  delete: FileChangeType.Deleted,
};
/** What is in them is told by the folder that holds them. */
const UNWATCHED = ["**/node_modules/**", "**/.git/**"];

/** Answers how to stop. Where the system has no room for another watch, servers go by what they are asked about. */
export function watchFiles(root: string, tell: (changes: FileEvent[]) => void): () => void {
  let isOver = false;
  let unsubscribe = async () => {};
  let packages: FSWatcher | undefined;
  const begin = async () => {
    const { subscribe } = await import("@parcel/watcher");
    const subscription = await subscribe(
      root,
      (_error, events) => {
        if (!isOver && events.length > 0)
          tell(events.map((event) => ({ uri: pathToFileURL(event.path).href, type: TYPES[event.type] })));
      },
      { ignore: UNWATCHED },
    );
    unsubscribe = () => subscription.unsubscribe();
    if (isOver) await unsubscribe();
  };
  begin().catch(() => undefined);
  // Installed packages come and go as a whole.
  const installed = path.join(root, "node_modules");
  try {
    packages = watch(installed, { persistent: false }, (_event, name) => {
      const place = path.join(installed, name ?? "");
      const type = existsSync(place) ? FileChangeType.Created : FileChangeType.Deleted;
      tell([{ uri: pathToFileURL(place).href, type }]);
    });
    packages.on("error", () => undefined);
  } catch {
    // None are installed yet.
  }
  return () => {
    isOver = true;
    packages?.close();
    unsubscribe().catch(() => undefined);
  };
}
