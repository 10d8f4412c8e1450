/*
 * Draws the layers of the open folder as circles in a row, with curved arrows for the imports
 * between them, and lists the modules of each layer below. The survey yields lanes and weighted
 * edges; LaneDrawing turns the order of the lanes into x positions and derives the curves from
 * these. Edges to a later lane pass above the circles, those to an earlier one below.
 */
import { ArrowHead } from "./ArrowHead.tsx";
import { CanvasFrame, CanvasNotice } from "./CanvasFrame.tsx";
import { type DataFlowModel, surveyDataFlow } from "./codeSurvey/dataFlow.ts";
import { DATA_FLOW_LANES, type DataFlowLane } from "./codeSurvey/modules.ts";
import { hue } from "./hue.ts";
import { surveySources } from "./projectSources.ts";
import { useAnalysis } from "./useAnalysis.ts";
import { useElementSize } from "./useElementSize.ts";
import "./dataFlowCanvas.css";

/**
 * Keeps the survey's note on partial coverage beside the model, so the canvas can show it above
 * the drawing.
 */
async function buildDataFlow(root: string): Promise<DataFlowModel & { part?: string | undefined }> {
  const { paths, files, packages, part } = await surveySources(root);
  return { ...surveyDataFlow(paths, files, packages), part };
}

/** The layers of the open folder, and how much one uses another. */
export function DataFlowCanvas() {
  const analysis = useAnalysis(buildDataFlow, "Failed");
  return (
    <CanvasFrame
      icon="layers"
      title="Data Flow"
      again={{ label: "Re-trace" }}
      progress="Tracing data flow…"
      analysis={analysis}
    >
      {(model) =>
        model.lanes.length === 0 ? (
          <CanvasNotice>No entities detected.</CanvasNotice>
        ) : (
          <div className="cv-body">
            {model.part && <p className="cv-muted">Imports {model.part}</p>}
            <LaneDrawing {...model} />
            <div className="cv-lanes">
              {model.lanes.map((lane) => (
                <LaneCard key={lane.lane} {...lane} />
              ))}
            </div>
          </div>
        )
      }
    </CanvasFrame>
  );
}

function LaneCard({ lane, files, modules }: DataFlowModel["lanes"][number]) {
  const { label, caption, color } = DATA_FLOW_LANES[lane];
  return (
    <section className="cv-lane" style={hue(color)}>
      <h3>
        <i className="cv-dot" />
        {label}
        <span className="cv-count">{files}</span>
      </h3>
      <small>{caption}</small>
      <ul>
        {modules.map(({ name, files }) => (
          <li key={name} className="cv-chip">
            {name} <b>{files}</b>
          </li>
        ))}
      </ul>
    </section>
  );
}

const HEIGHT = 150;
/**
 * Half of HEIGHT, so that arcs above and below have equal room.
 */
const MIDDLE = 75;
/**
 * Distance from each border to the first and last centre.
 */
const SIDE = 70;
/** Leaves room for an arrow between two lanes. */
const MIN_STEP = 90;
/** How far an edge to the next lane rises, and how much more for each lane that it passes: none runs through a circle
 * or a name, and no number stands on another. */
const LOWEST_RISE = 26;
/**
 * Added once for each lane passed over, so an edge that passes two lanes rises 26 + 60 = 86.
 */
const RISE_STEP = 30;
/** Between a lane's centre and the ends of its edges. */
const GAP = 30;

function LaneDrawing({ lanes, edges }: DataFlowModel) {
  const [area, size] = useElementSize<HTMLDivElement>();
  // Gaps between lanes, but at least 1: a single lane would otherwise divide by zero when step is
  // computed.
  const steps = Math.max(1, lanes.length - 1);
  // Four lanes need at least 140 + 3 * 90 = 410; a narrower area still gets a drawing of that
  // width.
  const width = Math.max(size?.width ?? 720, 2 * SIDE + steps * MIN_STEP);
  const step = (width - 2 * SIDE) / steps;
  // At a width of 720 with four lanes the step is about 193.3, which places the centres at about
  // 70, 263, 457 and 650.
  const places = new Map(lanes.map(({ lane }, index) => [lane, SIDE + index * step]));
  const heaviest = Math.max(1, ...edges.map(({ weight }) => weight));
  // Long edges reach beyond the drawing's own height.
  const beyond = Math.max(0, LOWEST_RISE + RISE_STEP * (steps - 1) + 14 - MIDDLE);
  // For four lanes beyond is 26 + 60 + 14 - 75 = 25, added above and below the drawing.
  return (
    <div ref={area} className="cv-flow" style={{ paddingBlock: beyond }}>
      <svg width={width} height={HEIGHT} role="img" aria-label={describe(edges)}>
        <ArrowHead id="cv-flow-arrow" />
        {edges.map(({ from, to, weight }) => {
          const [x1, x2] = [places.get(from), places.get(to)];
          if (x1 === undefined || x2 === undefined) return null;
          // 1 for an edge to the right, -1 to the left. It turns both the gap at the ends and the
          // side on which the curve runs.
          const way = Math.sign(x2 - x1);
          const middle = (x1 + x2) / 2;
          // The distance in steps, less one. Rounding removes the small errors of fractional
          // positions.
          const passed = Math.round(Math.abs(x2 - x1) / step) - 1;
          // From the first lane to the third, one is passed and rise is 56. The curve's control
          // point lies at twice that, because a quadratic curve reaches only half way to it: its
          // top is at 75 - 56 = 19. The way back has rise -56 and its lowest point at 131.
          const rise = way * (LOWEST_RISE + RISE_STEP * passed);
          return (
            <g key={`${from} ${to}`} className="cv-flow-edge">
              <path
                d={`M${x1 + way * GAP} ${MIDDLE}Q${middle} ${MIDDLE - 2 * rise} ${x2 - way * GAP} ${MIDDLE}`}
                strokeWidth={Math.min(4, 1 + (3 * weight) / heaviest)}
                markerEnd="url(#cv-flow-arrow)"
              />
              <text x={middle} y={MIDDLE - rise + 4}>
                {weight}
              </text>
            </g>
          );
        })}
        {lanes.map(({ lane }) => (
          <g key={lane} className="cv-flow-lane" style={hue(DATA_FLOW_LANES[lane].color)}>
            <circle cx={places.get(lane)} cy={MIDDLE} r={26} />
            <circle cx={places.get(lane)} cy={MIDDLE} r={6} />
            <text x={places.get(lane)} y={MIDDLE + 44}>
              {DATA_FLOW_LANES[lane].label}
            </text>
          </g>
        ))}
      </svg>
    </div>
  );
}

const labelOf = (lane: DataFlowLane) => DATA_FLOW_LANES[lane].label;
/**
 * The text alternative of the drawing. An empty list joins to an empty string, which is why the
 * fallback follows an "or".
 */
const describe = (edges: DataFlowModel["edges"]) =>
  edges.map(({ from, to, weight }) => `${labelOf(from)} imports ${labelOf(to)} ${weight} times`).join(", ") ||
  "No imports between the lanes";
