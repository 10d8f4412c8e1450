/*
 * Draws the problems of a file as a list of buttons, in the order in which they are given. It
 * keeps no state: a press hands the problem itself back to the owner, who also decides when the
 * list closes.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { type EditorProblem, SEVERITY } from "./useProblems.ts";

interface ProblemsListProps {
  problems: readonly EditorProblem[];
  onShow(problem: EditorProblem): void;
  onClose(): void;
}

/**
 * Whatever is neither an error nor a warning is drawn as information, so an unknown severity still
 * gets an icon. The const assertions keep the icon names as literals instead of widening them to
 * string.
 */
const markOf = (severity: number) =>
  severity === SEVERITY.error
    ? ({ icon: "circle-alert", kind: "is-error" } as const)
    : severity === SEVERITY.warning
      ? ({ icon: "triangle-alert", kind: "is-warn" } as const)
      : ({ icon: "info", kind: "is-info" } as const);

export const ProblemsList = ({ problems, onShow, onClose }: ProblemsListProps) => (
  <section className="eproblems" aria-label="Problems">
    <header>
      <h3>Problems ({problems.length})</h3>
      <IconButton icon="x" size={13} label="Close problems" onClick={onClose} />
    </header>
    <div className="eproblems-list">
      {problems.map((problem, index) => {
        const { startLineNumber: line, startColumn: column, message, severity } = problem;
        const { icon, kind } = markOf(severity);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two problems may read the same
          <button key={index} type="button" className="eproblem" onClick={() => onShow(problem)}>
            <span className={kind}>
              <Icon name={icon} size={13} />
            </span>
            <span>{message}</span>
            <small>
              [{line}:{column}]
            </small>
          </button>
        );
      })}
    </div>
  </section>
);
