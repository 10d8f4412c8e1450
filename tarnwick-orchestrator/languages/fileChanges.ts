/** Every change in a folder, by whoever made it, as language servers want to hear of it. */
import { existsSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { FileChangeType, type FileEvent } from "vscode-languageserver-protocol/node";
import { watchTree } from "../workspace/treeWatch.ts";

const TYPES: Record<"create" | "update" | "delete", FileChangeType> = {
  create: FileChangeType.Created,
  update: FileChangeType.Changed,
  delete: FileChangeType.Deleted,
};
/** What is in a package comes and goes with it. */
const UNWATCHED = ["**/node_modules/*/**", "**/.git/**"];
const PACKAGES = /^(?:.*?[\\/])?node_modules(?=[\\/]|$)/;
/** Package managers are done a while after the first package has come. */
const INSTALLED_MS = 300;

/** Answers how to stop. Where the system has no room for another watch, servers go by what they are asked about. */
export function watchFiles(root: string, tell: (changes: FileEvent[]) => void): () => void {
  let isOver = false;
  let stop = () => {};
  let installing: NodeJS.Timeout | undefined;
  const installed = new Set<string>();
  const toEvent = (file: string, type: FileChangeType) => ({ uri: pathToFileURL(file).href, type });

  // Told as new, the folder is read again with all that is in it.
  const tellInstalled = () => {
    const { Created, Deleted } = FileChangeType;
    tell([...installed].map((folder) => toEvent(folder, existsSync(folder) ? Created : Deleted)));
    installed.clear();
  };
  watchTree(root, UNWATCHED, (_error, events) => {
    const files: FileEvent[] = [];
    for (const event of events) {
      const packages = PACKAGES.exec(path.relative(root, event.path))?.[0];
      if (packages) {
        installed.add(path.join(root, packages));
        clearTimeout(installing);
        installing = setTimeout(tellInstalled, INSTALLED_MS);
      } else files.push(toEvent(event.path, TYPES[event.type]));
    }
    if (files.length > 0) tell(files);
  }).then(
    (end) => {
      stop = end;
      if (isOver) end();
    },
    () => undefined,
  );
  return () => {
    isOver = true;
    clearTimeout(installing);
    stop();
  };
}
