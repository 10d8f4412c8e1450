/** Puts what the window needs at the start into one file, which loads several times faster than a hundred small ones. */
import path from "node:path";

interface ModuleGraph {
  getModuleInfo(id: string): { importedIds: readonly string[] } | null;
}

/** Names the chunk of each module; the bundler places the others itself. */
export function startChunk(): (id: string, graph: ModuleGraph) => string | null {
  const needed = new Set<string>();
  return (id, graph) => {
    const add = (module: string) => {
      if (needed.has(module)) return;
      needed.add(module);
      for (const imported of graph.getModuleInfo(module)?.importedIds ?? []) add(imported);
    };
    add(path.resolve("src/main.tsx"));
    return needed.has(id) ? "start" : null;
  };
}
