/** How the layers of a project hang together: what lies in each, and how often one imports another. */
import { countLinks, type FileImports, type Link } from "./links.ts";
import { DATA_FLOW_LANE_ORDER, type DataFlowLane, laneOfModule, moduleNamer } from "./modules.ts";
import type { PackageName } from "./packages.ts";
import { Tally } from "./tally.ts";

export interface DataFlowModel {
  /** The lanes that have files. */
  lanes: { lane: DataFlowLane; files: number; modules: { name: string; files: number }[] }[];
  edges: Link<DataFlowLane>[];
}

const MAX_MODULES = 6;

export function surveyDataFlow(
  paths: readonly string[],
  files: readonly FileImports[],
  packages: readonly PackageName[] = [],
): DataFlowModel {
  const moduleOf = moduleNamer(paths);
  const byLane = Map.groupBy(paths, laneOfModule);
  const lanes = DATA_FLOW_LANE_ORDER.flatMap((lane) => {
    const own = byLane.get(lane);
    if (!own) return [];
    const modules = new Tally(own.map(moduleOf)).most(MAX_MODULES);
    return [{ lane, files: own.length, modules: modules.map(([name, files]) => ({ name, files })) }];
  });
  return { lanes, edges: countLinks(files, packages, laneOfModule) };
}
