/** A project's modules and what each imports of the others, laid out from importers to imported. */
import { languageBadge } from "./languageBadge.ts";
import { countLinks, type FileImports, type Link } from "./links.ts";
import { DATA_FLOW_LANE_ORDER, type DataFlowLane, laneOfModule, moduleNamer } from "./modules.ts";
import type { PackageName } from "./packages.ts";
import { Tally } from "./tally.ts";

export interface ModuleNode {
  id: string;
  files: number;
  /** Of most of its files. */
  lang: string;
  lane: DataFlowLane;
}
export type ModuleEdge = Link<string>;
/** A node in its place. */
export interface ModuleBox extends ModuleNode {
  layer: number;
  x: number;
  y: number;
  w: number;
  h: number;
}
export interface ModuleGraph {
  nodes: ModuleBox[];
  edges: ModuleEdge[];
  width: number;
  height: number;
}

type Layout = Pick<ModuleGraph, "nodes" | "width" | "height">;

/**
 * Nodes come from the paths and edges from the imports, both named by the same `moduleOf`, so that
 * the ends of an edge match node ids.
 */
export function buildModuleGraph(
  paths: readonly string[],
  files: readonly FileImports[],
  packages: readonly PackageName[] = [],
): Pick<ModuleGraph, "edges"> & { nodes: ModuleNode[] } {
  const moduleOf = moduleNamer(paths);
  const modules = Map.groupBy(paths, moduleOf);
  const nodes = Array.from(modules, ([id, own]) => {
    const languages = new Tally(own.map((path) => languageBadge(path).label));
    const lanes = new Tally(own.map(laneOfModule));
    // Only a strictly larger count replaces the lane held so far, so a tie goes to the earlier
    // one: one data file and one ui file make a data module.
    const lane = DATA_FLOW_LANE_ORDER.reduce((most, lane) =>
      lanes.get(lane) > lanes.get(most) ? lane : most,
    );
    return { id, files: own.length, lang: languages.most()[0]?.[0] ?? "", lane };
  });
  // An import may resolve to a folder without any listed file; such an edge would point to no
  // node.
  const edges = countLinks(files, packages, moduleOf).filter(({ to }) => modules.has(to));
  return { nodes, edges };
}

const BOX = { w: 150, h: 56 };
/**
 * From the top of one box to the top of the next, which leaves 82 - 56 = 26 between them. Columns
 * are measured likewise, with at least 220 - 150 = 70 between boxes.
 */
const ROW = 82;
const MIN_COLUMN = 220;
const LEFT = 40;
const TOP = 30;

/** One more than the highest of those that import it; a cycle is cut where the search closes it. */
function layersOf(nodes: readonly ModuleNode[], edges: readonly ModuleEdge[]): Map<string, number> {
  const importers = Map.groupBy(edges, ({ to }) => to);
  const layers = new Map<string, number>();
  const visit = (id: string): number => {
    const known = layers.get(id);
    if (known !== undefined) return known;
    // Set before the importers are visited: in a cycle the search comes back here, finds the 0 and
    // stops instead of recursing forever.
    layers.set(id, 0);
    const above = (importers.get(id) ?? []).filter(({ from }) => from !== id).map(({ from }) => visit(from));
    const layer = above.length > 0 ? Math.max(...above) + 1 : 0;
    layers.set(id, layer);
    return layer;
  };
  for (const { id } of nodes) visit(id);
  return layers;
}

/** At least as large as the given area. */
export function layoutModuleGraph(
  nodes: readonly ModuleNode[],
  edges: readonly ModuleEdge[],
  width: number,
  height: number,
): Layout {
  const layerOf = layersOf(nodes, edges);
  const layers = Map.groupBy(nodes, ({ id }) => layerOf.get(id) ?? 0);
  const depth = Math.max(0, ...layers.keys()) + 1;
  const fullest = Math.max(0, ...Array.from(layers.values(), ({ length }) => length));
  // Spreads the layers over the width: three layers in 1200 stand (1200 - 80 - 150) / 2 = 485
  // apart. The inner maximum avoids a division by zero for a single layer.
  const column = Math.max(MIN_COLUMN, (width - LEFT * 2 - BOX.w) / Math.max(1, depth - 1));
  const graphHeight = Math.max(height, TOP * 2 + ROW * fullest);
  const boxes = Array.from(layers, ([layer, own]) => {
    // The last row has no gap below it, so three boxes take 3 * 82 - 26 = 220; in a height of 420
    // they start at 100, centred.
    const ownHeight = ROW * own.length - (ROW - BOX.h);
    const top = Math.max(TOP, (graphHeight - ownHeight) / 2);
    return own
      .toSorted((a, b) => b.files - a.files)
      .map((node, row) => ({ ...node, ...BOX, layer, x: LEFT + layer * column, y: top + row * ROW }));
  });
  return {
    nodes: boxes.flat(),
    width: Math.max(width, LEFT * 2 + (depth - 1) * column + BOX.w),
    height: graphHeight,
  };
}

/** In lines below each other, each of some columns, as words are set. */
function setInLines(columns: readonly ModuleBox[][], perLine: number): Layout {
  // Runs down the page: each line starts where the one before it ended and is as high as its
  // longest column.
  let bottom = TOP;
  const lines = chunksOf(columns, perLine).map((line) => {
    const top = bottom;
    bottom += ROW * Math.max(...line.map(({ length }) => length));
    return line.map((boxes, column) =>
      boxes.map((box, row) => ({ ...box, x: LEFT + column * MIN_COLUMN, y: top + row * ROW })),
    );
  });
  return { nodes: lines.flat(2), width: LEFT * 2 + (perLine - 1) * MIN_COLUMN + BOX.w, height: bottom + TOP };
}

/** Broken into lines and shorter columns where that lets the whole be seen larger in the area. */
export function foldModuleGraph(nodes: readonly ModuleBox[], width: number, height: number): Layout {
  const scaleOf = (layout: Layout) => Math.min(width / layout.width, height / layout.height);
  // Folding reads the boxes in order of their layers and replaces their old `x` and `y`, but each
  // box keeps its `layer`.
  const layers = [...Map.groupBy(nodes, ({ layer }) => layer)].sort(([a], [b]) => a - b);
  const fullest = Math.max(...layers.map(([, { length }]) => length));
  // The unfolded graph is the one to beat. Without nodes the loop below never runs, and this empty
  // layout is returned.
  let best = setInLines(
    layers.map(([, own]) => own),
    layers.length,
  );
  // Tries each column height with each number of columns per line. A layer of five boxes at two
  // rows becomes neighbouring columns of 2, 2 and 1.
  for (let rows = 1; rows <= fullest; rows++) {
    const columns = layers.flatMap(([, own]) => chunksOf(own, rows));
    for (let perLine = 1; perLine <= columns.length; perLine++) {
      const layout = setInLines(columns, perLine);
      // On a tie the earlier layout stays, so nothing is folded without a gain in scale.
      if (scaleOf(layout) > scaleOf(best)) best = layout;
    }
  }
  return best;
}

/**
 * The last chunk holds what is left over, and an empty list gives no chunks.
 */
const chunksOf = <T>(items: readonly T[], size: number): T[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, n) => items.slice(n * size, (n + 1) * size));
