/*
 * Gives the analysing canvases one heading, one button to run again and one place for progress,
 * errors and results. It holds no state: the Analysis passed in decides what is shown, and the
 * children function is called only once a model exists.
 */
import type { ReactNode } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import type { Analysis } from "./useAnalysis.ts";
import "./canvas.css";

interface CanvasFrameProps<T> {
  icon: IconName;
  title: string;
  /** Stands beside the title. */
  detail?: string;
  /**
   * Without a tip the label serves as the tooltip too.
   */
  again: { label: string; tip?: string };
  /** What is said while the analysis runs. */
  progress: string;
  analysis: Analysis<T>;
  children(model: T): ReactNode;
}

/** What the canvases that describe the open folder have in common. */
export function CanvasFrame<T>({
  icon,
  title,
  detail,
  again: { label, tip = label },
  progress,
  analysis: { model, error, again },
  children,
}: CanvasFrameProps<T>) {
  // Running means neither a model nor an error yet. Both are compared with undefined, so a model
  // that is empty, 0 or null still counts as a result.
  const isRunning = model === undefined && error === undefined;
  return (
    <section className="cv" aria-label={title} aria-busy={isRunning}>
      <header className="cv-head">
        <Icon name={icon} size={15} />
        <h2>{title}</h2>
        {detail && <span className="cv-chip">{detail}</span>}
        <span className="cv-space" />
        <Button variant="quiet" icon="refresh" data-tip={tip} onClick={again}>
          {label}
        </Button>
      </header>
      {isRunning && <CanvasNotice>{progress}</CanvasNotice>}
      {error !== undefined && <CanvasNotice icon="circle-alert">{error}</CanvasNotice>}
      {model !== undefined && children(model)}
    </section>
  );
}

/**
 * The icon also picks the role: circle-alert is announced as an alert, others and none as a
 * status.
 */
export const CanvasNotice = ({ icon, children }: { icon?: IconName; children: ReactNode }) => (
  <p className="cv-notice" role={icon === "circle-alert" ? "alert" : "status"}>
    {icon && <Icon name={icon} size={15} />}
    {children}
  </p>
);
