/*
 * Switches between a home list, a blank sheet and the canvases that describe the open folder. One
 * state value holds the choice, which the list sets and the back button clears. The blank sheet
 * and the list are chosen before the folder is looked at, so they work without one, while a code
 * canvas needs a root. The root is also its key, so another folder mounts it anew.
 */
import { type ComponentType, useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { useStored } from "../../app/useStored.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { ArchitectureCanvas } from "./ArchitectureCanvas.tsx";
import { BlankCanvas } from "./BlankCanvas.tsx";
import { CanvasNotice } from "./CanvasFrame.tsx";
import { DataFlowCanvas } from "./DataFlowCanvas.tsx";
import { DocsCanvas } from "./DocsCanvas.tsx";
import { PrReviewCanvas } from "./PrReviewCanvas.tsx";
import "./canvasPicker.css";

interface CanvasKind {
  /**
   * Key and title in the list as well as heading of the opened canvas, so it must be unique among
   * the kinds.
   */
  name: string;
  icon: IconName;
  blurb: string;
  /**
   * Rendered without props: it has to obtain the folder and its data by itself.
   */
  Canvas: ComponentType;
}

/**
 * The order here is the order of the buttons. A new canvas needs only an entry, as both the list
 * and the opened view work from these fields.
 */
const CODE_CANVAS_KINDS: CanvasKind[] = [
  {
    name: "PR Review",
    icon: "git-pull-request",
    blurb:
      "Turns your uncommitted changes into a review board — files grouped by importance, each scored for risk, with tricky or risky lines flagged automatically.",
    Canvas: PrReviewCanvas,
  },
  {
    name: "Docs",
    icon: "book",
    blurb:
      "Generates living documentation for the repo: a README overview, a module table of contents, and the exported API surface pulled straight from the source.",
    Canvas: DocsCanvas,
  },
  {
    name: "Architecture Map",
    icon: "git-branch",
    blurb:
      "Lays out the project as a flow diagram — every module as a node, sized by file count, wired together by the import dependencies it actually has.",
    Canvas: ArchitectureCanvas,
  },
  {
    name: "Data Flow",
    icon: "layers",
    blurb:
      "Traces how data moves between entities — Data, Domain, API and UI lanes — with weighted arrows showing the real cross-layer connections.",
    Canvas: DataFlowCanvas,
  },
];

/** A sheet to draw on, or a picture of the open folder's code. */
export function CanvasPicker() {
  // Null shows the list, "blank" the sheet, and a kind its own canvas. The kind is stored as a
  // whole object, so its component can be rendered directly from the state.
  const [open, setOpen] = useState<CanvasKind | "blank" | null>(null);
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const close = () => setOpen(null);
  // Tested first, because "blank" is a string without the name and Canvas that the last branch
  // reads. This return and the next also narrow the type to CanvasKind.
  if (open === "blank") return <BlankCanvas title="Blank canvas" onBack={close} />;
  if (!open) return <CanvasHome onOpen={setOpen} />;
  return (
    <div className="cv-open">
      <div className="cv-open-bar">
        <IconButton icon="arrow-left" label="Back to Canvas skills" onClick={close} />
        <span data-tip={open.name}>{open.name}</span>
      </div>
      {/* Another folder's marks and selection would mean nothing here. */}
      {root ? (
        <open.Canvas key={root} />
      ) : (
        <CanvasNotice>No folder is open. Open one to see it here.</CanvasNotice>
      )}
    </div>
  );
}

/**
 * Keeps nothing itself; it reports either a kind or "blank", and CanvasPicker replaces it with
 * what was chosen.
 */
const CanvasHome = ({ onOpen }: { onOpen(canvas: CanvasKind | "blank"): void }) => (
  <section className="cv" aria-label="Canvas">
    <header className="cv-head">
      <Icon name="layers" size={15} />
      <h2>Canvas</h2>
      <span className="cv-space" />
      <Button icon="plus" data-tip="Open a blank canvas" onClick={() => onOpen("blank")}>
        Blank
      </Button>
    </header>
    <div className="cv-home">
      <h3>Featured Canvas Skills from Connect</h3>
      {CODE_CANVAS_KINDS.map((kind) => (
        <button key={kind.name} type="button" onClick={() => onOpen(kind)}>
          <Icon name={kind.icon} size={18} />
          <span>
            <strong>{kind.name}</strong>
            <small>{kind.blurb}</small>
          </span>
          <Icon name="chevron-right" size={14} />
        </button>
      ))}
    </div>
  </section>
);
