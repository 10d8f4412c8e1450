/*
 * Shows the running sprint and the choice between all issues and that sprint, and lets those who
 * may plan start, complete and create sprints. It holds no state: sprints and view come from the
 * caller. Starting, completing and resuming go through the caller's act, whereas creating one runs
 * in a dialog and then calls reload.
 */
import type { ReactNode } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { askTexts, confirmAction, showUndo } from "../../app/notices/notices.ts";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import type { Sprint } from "../../lib/manage/it.ts";
import { completeSprint, createSprint, listSprints, resumeSprint, startSprint } from "./client.ts";

export type BoardView = "all" | "sprint";

interface SprintBarProps {
  projectId: string;
  sprints: readonly Sprint[];
  canPlan: boolean;
  view: BoardView;
  onView(view: BoardView): void;
  act: CloudQuery<unknown>["act"];
  reload: CloudQuery<unknown>["reload"];
  children: ReactNode;
}

export function SprintBar(props: SprintBarProps) {
  const { projectId, sprints, canPlan, view, onView, act, reload, children } = props;
  // While one is active, no start buttons are drawn, so from here planned sprints can't be started
  // next to it.
  const running = sprints.find(({ state }) => state === "active");
  const planned = sprints.filter(({ state }) => state === "planned");

  // Reads the sprints afresh, asks what to do with unfinished issues, completes the sprint and
  // then offers to undo it.
  const complete = async ({ id, name }: Sprint) => {
    // Colleagues may have added issues since the board was read.
    let now = sprints;
    // The fresh list is assigned inside act, so a failed read ends here, before anything is asked
    // or completed.
    if (!(await act(async () => ({ sprints: now } = await listSprints(projectId))))) return;
    const sprint = now.find((one) => one.id === id);
    // With 12 issues of which 9 are done, 3 are unfinished. A sprint no longer in the list counts
    // as 0, which skips the question.
    const unfinished = sprint ? sprint.issues - sprint.done : 0;
    // The last planned one in the server's order, not the first.
    const next = now.findLast(({ state }) => state === "planned");
    const isMoving =
      unfinished > 0 &&
      next &&
      (await confirmAction({
        title: `Move ${unfinished} unfinished issue(s) to ${next.name}? Cancel puts them back in the backlog.`,
        confirmLabel: "Move",
      }));
    // Without a move the next sprint is null. Undo is offered only if completing succeeded.
    if (await act(() => completeSprint(id, isMoving ? next.id : null)))
      showUndo(`${name} completed`, () => void act(() => resumeSprint(id)));
  };
  // With 3 sprints in the list, the suggested name is "Sprint 4".
  const create = () =>
    askTexts(
      "New sprint",
      [
        { label: "Sprint name", start: `Sprint ${sprints.length + 1}` },
        { label: "Sprint goal (optional)", isOptional: true },
      ],
      {
        of: `new sprint of ${projectId}`,
        // Reloads only after the sprint exists; a failure goes back to the dialog.
        send: ([name = "", goal = ""]) => createSprint(projectId, { name, goal }).then(reload),
      },
    );

  return (
    <div className="suite-bar">
      <Dropdown
        className="is-framed"
        label="Board view"
        value={view}
        groups={toOptions([
          ["all", "All issues"],
          ["sprint", "Running sprint"],
        ])}
        onChange={(id) => onView(id as BoardView)}
      />
      <p>{running ? <RunningSprint {...running} /> : "No sprint running"}</p>
      {canPlan && running && <Button onClick={() => void complete(running)}>Complete sprint</Button>}
      {canPlan &&
        !running &&
        planned.map(({ id, name }) => (
          <Button key={id} onClick={() => void act(() => startSprint(id))}>
            Start {name}
          </Button>
        ))}
      {canPlan && (
        <Button variant="quiet" onClick={() => void create()}>
          New sprint
        </Button>
      )}
      {children}
    </div>
  );
}

/**
 * Goal and end date are left out when empty.
 */
const RunningSprint = ({ name, goal, done, issues, ends_on }: Sprint) => (
  <>
    <strong>{name}</strong>
    {goal && ` — ${goal}`} · {done}/{issues} done{ends_on && ` · ends ${ends_on}`}
  </>
);
