/** Where a file stands in its project, told from its path alone. */
const SOURCE_FOLDER = /^(?:src|app|lib|packages\/[^/]+\/src)\//;

/** The first folder below the sources; "(root)" for a file that lies beside them. */
export function moduleOfPath(path: string): string {
  const [module = "", ...rest] = path.replace(SOURCE_FOLDER, "").split("/");
  return rest.length > 0 ? module : "(root)";
}

const PACKAGE = /^packages\/([^/]+)\//;

/** Where a project has several packages, each is a module: their sources are called alike, and would count as one. */
export function moduleNamer(paths: readonly string[]): (path: string) => string {
  const packages = new Set(paths.map((path) => PACKAGE.exec(path)?.[1]));
  packages.delete(undefined);
  return packages.size > 1 ? (path) => PACKAGE.exec(path)?.[1] ?? moduleOfPath(path) : moduleOfPath;
}

/** One file of each module, then a second one of each: whoever reads only the first ones still meets all modules. */
export const inTurns = (paths: readonly string[]): string[] =>
  [...Map.groupBy(paths, moduleNamer(paths)).values()]
    .flatMap((own) => own.map((path, turn) => ({ path, turn })))
    .sort((a, b) => a.turn - b.turn)
    .map(({ path }) => path);

/** From where data rests to where it leaves. */
export const DATA_FLOW_LANE_ORDER = ["data", "domain", "api", "ui", "external"] as const;
export type DataFlowLane = (typeof DATA_FLOW_LANE_ORDER)[number];

export const DATA_FLOW_LANES: Record<DataFlowLane, { label: string; caption: string; color: string }> = {
  data: { label: "Data", caption: "models · schema · stores", color: "#d29922" },
  domain: { label: "Domain", caption: "logic · services · hooks", color: "#58a6ff" },
  api: { label: "API", caption: "routes · servers · gateways", color: "#3fb950" },
  ui: { label: "UI", caption: "components · views · pages", color: "#bc8cff" },
  external: { label: "External", caption: "SDKs · integrations · providers", color: "#f85149" },
};

/** The first that fits decides. */
const LANE_RULES: [DataFlowLane, RegExp][] = [
  ["data", /model|schema|\bstore\b|database|\bdb\b|entity|migrat|prisma|sql|repositor|dataset/i],
  ["external", /integration|provider|\bsdk\b|webhook|stripe|aws|google|twilio|openai|adapter|connector/i],
  ["api", /\bapi\b|server|route|controller|gateway|endpoint|handler|graphql|resolver|middleware/i],
  ["ui", /component|\b(?:ide|page|app|styles?)\b|view|screen|frontend|render|widget|\.(?:css|tsx)$/i],
];

export const laneOfModule = (path: string): DataFlowLane =>
  LANE_RULES.find(([, pattern]) => pattern.test(path))?.[0] ?? "domain";
