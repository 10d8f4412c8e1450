/*
 * Draws the import graph of the open folder as boxes joined by curves. The analysis surveys the
 * sources and builds nodes and edges, CanvasFrame shows its progress or failure, and ModuleMap
 * receives the finished graph. ModuleMap lays the graph out for the measured area, decides between
 * full size, a scaled picture and a folded one, and keeps the selected module. That selection
 * decides which boxes and curves are lit or dimmed.
 */
import { useLayoutEffect, useMemo, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { ArrowHead } from "./ArrowHead.tsx";
import { CanvasFrame, CanvasNotice } from "./CanvasFrame.tsx";
import {
  buildModuleGraph,
  foldModuleGraph,
  layoutModuleGraph,
  type ModuleBox,
  type ModuleEdge,
  type ModuleGraph,
} from "./codeSurvey/moduleGraph.ts";
import { DATA_FLOW_LANES } from "./codeSurvey/modules.ts";
import { hue } from "./hue.ts";
import { surveySources } from "./projectSources.ts";
import { useAnalysis } from "./useAnalysis.ts";
import { useElementSize } from "./useElementSize.ts";
import "./architectureCanvas.css";

/**
 * Declared outside the component, so useAnalysis is given the same function at each render. The
 * result type of this function is also the props type of ModuleMap, so a field added here reaches
 * it through the spread.
 */
async function analyzeModules(root: string) {
  const { paths, files, packages, part } = await surveySources(root);
  return { ...buildModuleGraph(paths, files, packages), part };
}

/** The modules of the open folder, and which of them import which. */
export function ArchitectureCanvas() {
  const analysis = useAnalysis(analyzeModules, "Failed to analyze project");
  return (
    <CanvasFrame
      icon="git-branch"
      title="Architecture"
      again={{ label: "Re-analyze" }}
      progress="Mapping module graph…"
      analysis={analysis}
    >
      {(graph) =>
        graph.nodes.length === 0 ? (
          <CanvasNotice>No source modules found.</CanvasNotice>
        ) : (
          <ModuleMap {...graph} />
        )
      }
    </CanvasFrame>
  );
}

/**
 * The least area handed to the layout. A narrower or lower panel gets a graph laid out for this
 * size, which is then scaled or scrolled.
 */
const MIN_AREA = { width: 640, height: 420 };
/** Smaller than this, the names on the boxes are for a first glance only. */
const READABLE = 0.6;
/**
 * Used until the element has been measured, so that the first render already has numbers to lay
 * out with.
 */
const UNKNOWN_AREA = { width: 720, height: 520 };

function ModuleMap({ nodes, edges, part }: Awaited<ReturnType<typeof analyzeModules>>) {
  const [area, measured] = useElementSize<HTMLDivElement>();
  // Null means that the user hasn't chosen yet and the size decides; true asks for the whole
  // graph, false for full size.
  const [chosen, setChosen] = useState<boolean | null>(null);
  const [selected, setSelected] = useState<string | null>(null);
  const { width, height } = measured ?? UNKNOWN_AREA;
  const full = useMemo(
    () => layoutModuleGraph(nodes, edges, Math.max(width, MIN_AREA.width), Math.max(height, MIN_AREA.height)),
    [nodes, edges, width, height],
  );
  // The scale at which a graph fits both ways, never above 1. A graph of 1440 by 840 in an area of
  // 720 by 520 gives min(1, 0.5, 0.62) = 0.5.
  const fitIn = (graph: typeof full) => Math.min(1, width / graph.width, height / graph.height);
  const fitting = fitIn(full);
  // With a fit of 0.5 and no choice made, the graph opens at full size and scrolls. Show All then
  // sets chosen to true, and because 0.5 is below READABLE the folded graph is drawn. A fit of 0.8
  // is shown whole without folding.
  const isWhole = chosen ?? fitting >= READABLE;
  const isFolded = isWhole && fitting < READABLE;
  const graph = useMemo(
    () => (isFolded ? foldModuleGraph(full.nodes, width, height) : full),
    [isFolded, full, width, height],
  );
  // Measured again on the graph that is really drawn, as the folded one has its own width and
  // height.
  const zoom = isWhole ? fitIn(graph) : 1;
  // Every column is centered: a short one would be out of sight.
  useLayoutEffect(() => {
    const { current } = area;
    // A height of 840 at zoom 1 in a view of 520 scrolls to 160. When the graph is lower than the
    // view the result is negative, which the browser treats as 0.
    if (current) current.scrollTop = (graph.height * zoom - current.clientHeight) / 2;
  }, [area, graph.height, zoom]);
  // Holds both ends of the edges at the selected module, so its neighbours stay undimmed in either
  // direction.
  const linked = new Set(
    edges
      .filter(({ from, to }) => from === selected || to === selected)
      .flatMap(({ from, to }) => [from, to]),
  );
  // At least 1, so the share of a box is never a division by zero.
  const largest = Math.max(1, ...nodes.map(({ files }) => files));
  return (
    <>
      <p className="cv-legend">
        <span>
          {nodes.length} modules · {edges.length} dependencies{part && `, ${part}`} — click a module to trace
          its links
        </span>
        {fitting < 1 && (
          <Button variant="quiet" icon={isWhole ? "maximize" : "minus"} onClick={() => setChosen(!isWhole)}>
            {isWhole ? "Full Size" : "Show All"}
          </Button>
        )}
      </p>
      <div ref={area} className="cv-map">
        <div style={{ position: "relative", width: graph.width, height: graph.height, zoom }}>
          <Edges {...graph} edges={edges} selected={selected} />
          {graph.nodes.map((node) => (
            <ModuleButton
              key={node.id}
              node={node}
              share={node.files / largest}
              state={
                node.id === selected ? "is-on" : selected !== null && !linked.has(node.id) ? "is-dim" : ""
              }
              onClick={() => setSelected(node.id === selected ? null : node.id)}
            />
          ))}
        </div>
      </div>
    </>
  );
}

interface ModuleButtonProps {
  node: ModuleBox;
  /** Of the largest module's files. */
  share: number;
  state: "is-on" | "is-dim" | "";
  onClick(): void;
}

function ModuleButton({ node, share, state, onClick }: ModuleButtonProps) {
  const { id, files, lang, lane, x, y, w, h } = node;
  // The diameter grows from 12.8 towards 16 as the share goes from 0 to 1: a share of 0.5 gives 2
  // * (4 + 3.2) = 14.4.
  const dot = 2 * (4 + 4 * (0.6 + 0.4 * share));
  return (
    <button
      type="button"
      className={`cv-module ${state}`}
      aria-pressed={state === "is-on"}
      data-tip={`${id} · ${DATA_FLOW_LANES[lane].label}`}
      style={hue(DATA_FLOW_LANES[lane].color, { left: x, top: y, width: w, height: h })}
      onClick={onClick}
    >
      <strong>{id}</strong>
      <small>
        {files} files · {lang}
      </small>
      <i style={{ width: dot, height: dot }} />
    </button>
  );
}

/** From the right side of the importer to the left side of the imported. */
function edgePath(from: ModuleBox, to: ModuleBox): string {
  const [x1, y1, x2, y2] = [from.x + from.w, from.y + from.h / 2, to.x, to.y + to.h / 2];
  // Half the horizontal distance, but at least 40, so close or backward edges still leave and
  // arrive sideways. From x 100 to 400 the bend is 150; from 200 to 220 it is 40.
  const bend = Math.max(40, Math.abs(x2 - x1) / 2);
  return `M${x1} ${y1}C${x1 + bend} ${y1} ${x2 - bend} ${y2} ${x2} ${y2}`;
}

function Edges({ nodes, edges, width, height, selected }: ModuleGraph & { selected: string | null }) {
  const boxes = new Map(nodes.map((node) => [node.id, node]));
  const stateOf = ({ from, to }: ModuleEdge) => {
    if (selected === null) return "";
    return from === selected || to === selected ? "is-on" : "is-dim";
  };
  return (
    <svg width={width} height={height} className="cv-edges" aria-hidden="true">
      <ArrowHead id="cv-module-arrow" />
      <ArrowHead id="cv-module-arrow-on" className="is-on" />
      {edges.map((edge) => {
        const [from, to] = [boxes.get(edge.from), boxes.get(edge.to)];
        // The edges are those of the whole graph, while the boxes may be those of the folded one.
        // An edge without a box at both ends is left out.
        if (!from || !to) return null;
        const state = stateOf(edge);
        return (
          <path
            key={`${edge.from} ${edge.to}`}
            className={state}
            d={edgePath(from, to)}
            strokeWidth={Math.min(3.5, 1 + edge.weight / 4)}
            markerEnd={`url(#cv-module-arrow${state === "is-on" ? "-on" : ""})`}
          />
        );
      })}
    </svg>
  );
}
