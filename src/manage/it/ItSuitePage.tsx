/*
 * Puts the IT pages together: a project picker, tabs, and below them the board, service desk,
 * knowledge base or assets. Project, open issue and view are kept as places, the board's filter as
 * local state. The picked project and filter feed the board query, whose answer supplies the
 * columns, the sprint bar and the drawer's sprint list. Changes on the board and in the sprint bar
 * share that query's act, and the drawer asks it to reload.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Dropdown } from "../../app/controls/Dropdown.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { toOptions } from "../../app/controls/options.ts";
import { askTexts, showToast } from "../../app/notices/notices.ts";
import { AddForm } from "../../app/suite/AddForm.tsx";
import { useBoardQuery } from "../../app/suite/cardBoard/useBoardQuery.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { markedPlace } from "../../app/suite/useMark.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { createItIssue, listItProjects } from "../../services/controlPlane/manage.ts";
import { issuePlace, itProjectPlace, itViewPlace } from "../places.ts";
import { useColleagues } from "../useColleagues.ts";
import { KnowledgeBasePanel } from "./articles/KnowledgeBasePanel.tsx";
import { AssetsPanel } from "./assets/AssetsPanel.tsx";
import { createItProject, getItBoard, listSprints } from "./client.ts";
import { ServiceDeskPanel } from "./desk/ServiceDeskPanel.tsx";
import { IssueBoard } from "./IssueBoard.tsx";
import { IssueDrawer } from "./IssueDrawer.tsx";
import { type BoardView, SprintBar } from "./SprintBar.tsx";

type ItView = ReturnType<typeof itViewPlace.get>;

/** Of the workspace, not of one project. */
const ASSETS: [ItView, string] = ["assets", "Assets"];
/**
 * A constant of its own because it appears in both tab lists, with and without a project.
 */
const BOARD: [ItView, string] = ["board", "Board"];
/**
 * The desk and the articles belong to a project, so these tabs are shown only when there is one.
 */
const PROJECT_TABS = [BOARD, ["desk", "Service desk"], ["articles", "Knowledge base"], ASSETS] as const;

export function ItSuitePage() {
  const projects = useCloudQuery(["it-projects"], listItProjects);
  const colleagues = useColleagues();
  const [chosen, setChosen] = usePlace(itProjectPlace);
  const [boardView, setBoardView] = useState<BoardView>("all");
  const [openIssue, setOpenIssue] = usePlace(issuePlace);
  const [chosenView, setView] = usePlace(itViewPlace);
  // A chosen project wins, even over the list; otherwise it is the first that isn't archived. It
  // stays undefined while the list loads and when there is none to pick.
  const project = chosen ?? projects.data?.find(({ archived }) => !archived)?.id;
  // Without a project, "desk" or "articles" falls back to "board", while "assets" stays.
  const view = project || chosenView === "assets" ? chosenView : "board";

  // Project and filter are in the key, so switching either one reads another board. With no
  // project the answer is empty and no request is made.
  const board = useBoardQuery(["it-board", project, boardView], async ({ done }) => {
    if (!project) return { columns: [], sprints: [], canPlan: false };
    // A failed sprint list becomes null, which below means no sprints and no right to plan, so the
    // planning buttons stay away. A failed board still fails the query.
    const [columns, planning] = await Promise.all([
      getItBoard(project, boardView === "sprint", done),
      // The board can be used without them.
      listSprints(project).catch(() => null),
    ]);
    // Renames the server's fields to what the card board expects: a column's status becomes its
    // id, and its issues become cards.
    return {
      columns: columns.map(({ status: id, issues: cards, earlier }) => ({ id, cards, earlier })),
      sprints: planning?.sprints ?? [],
      canPlan: planning?.can_plan ?? false,
    };
  });

  // The open issue belongs to the project being left, so it is closed along with the switch.
  const choose = (id: string) => {
    setChosen(id);
    setOpenIssue(null);
  };
  const createProject = () =>
    askTexts(
      "New project",
      [{ label: "Project name" }, { label: "Short key for issue numbers (e.g. OPS)", isOptional: true }],
      {
        of: "new project",
        // The new project is chosen as soon as the server has given it an id, and the reload then
        // brings its name into the picker. A key left blank is made from the name.
        async send([name = "", key]) {
          choose((await createItProject(key || proposeKey(name), name)).id);
          await projects.reload();
        },
      },
    );
  // Runs in the board's act. The form is drawn only when there is a project, so the empty id is
  // there for the types.
  const createIssue = (title: string) =>
    board.act(async () => {
      // A new issue isn't put in a sprint, so in the sprint view it wouldn't be seen and a message
      // tells where it is. In the full view its card is marked instead.
      const { id, key } = await createItIssue({ project_id: project ?? "", title });
      if (boardView === "sprint") showToast(`${key} is in the backlog. “All issues” shows it.`);
      else markedPlace.set(id);
    });

  const showBoard = () => setView("board");
  // One element for two spots: the bar, and the empty state when there are no projects.
  const newProject = (
    <Button icon="plus" onClick={() => void createProject()}>
      New project
    </Button>
  );
  // A failed project list is shown first, as the board depends on it.
  const error = projects.error ?? board.error;
  // Picking the tab that is already open leads back to the board. The project as key gives the
  // articles and the desk fresh state after a switch, so a search or an open form doesn't carry
  // over; the drawer does the same for each issue.
  return (
    <div className="suite-page">
      <div className="suite-bar">
        <Dropdown
          className="is-framed"
          label="Project"
          value={project ?? ""}
          disabled={!projects.data?.length}
          placeholder={projects.data?.length === 0 ? "No projects yet" : "Choose a project"}
          groups={toOptions(projects.data?.map(({ id, key, name }) => [id, `${key} · ${name}`]) ?? [])}
          onChange={choose}
        />
        {newProject}
        <SuiteTabs
          label="IT views"
          tabs={project ? PROJECT_TABS : [BOARD, ASSETS]}
          value={view}
          onChange={(id) => setView(id === view ? "board" : id)}
        />
      </div>
      <SuiteError text={error} />
      {view === "assets" && <AssetsPanel colleagues={colleagues} onClose={showBoard} />}
      {project && view === "articles" && (
        <KnowledgeBasePanel key={project} projectId={project} onClose={showBoard} />
      )}
      {project && view === "desk" && (
        <ServiceDeskPanel key={project} projectId={project} agents={colleagues.agents} onClose={showBoard} />
      )}
      {project && view === "board" && (
        <>
          <SprintBar
            projectId={project}
            sprints={board.data?.sprints ?? []}
            canPlan={board.data?.canPlan ?? false}
            view={boardView}
            onView={setBoardView}
            act={board.act}
            reload={board.reload}
          >
            <AddForm about={project} label="New issue title" action="Issue" onAdd={createIssue} />
          </SprintBar>
          <div className="suite-split">
            <IssueBoard
              columns={board.data?.columns ?? []}
              nameOf={colleagues.nameOf}
              selected={openIssue}
              onOpen={setOpenIssue}
              act={board.act}
              onShowEarlier={board.showEarlier}
            />
            {openIssue && (
              <IssueDrawer
                key={openIssue}
                id={openIssue}
                colleagues={colleagues}
                sprints={board.data?.sprints ?? []}
                onClose={() => setOpenIssue(null)}
                onChange={board.reload}
              />
            )}
          </div>
        </>
      )}
      {projects.data?.length === 0 && view === "board" && (
        <EmptyState icon="monitor" title="No projects yet">
          <p>A project holds the issues of one team or system, with a board and sprints.</p>
          {newProject}
        </EmptyState>
      )}
    </div>
  );
}

/** "HELP" for "Help desk 2". */
const proposeKey = (name: string) =>
  name
    .replace(/[^a-z]/gi, "")
    .slice(0, 4)
    .toUpperCase();
