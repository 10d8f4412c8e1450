/*
 * Shows either one opened team member or the tabs for the team, hiring, workflows and insights.
 * The team query is shared: the member's view, the team list and the workflows tab read from it,
 * and changes to members run through its `act` or reload it. The tab and the opened member are
 * kept in places, and the role being hired for is local state.
 */
import { useState } from "react";
import { confirmAction } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import type { RunRole, TeamMember } from "../../lib/agentTeam/records.ts";
import { listRunRoles, listTeamMembers, updateTeamMember } from "./client.ts";
import { HireForm } from "./hire/HireForm.tsx";
import { RoleCatalog } from "./hire/RoleCatalog.tsx";
import { RunInsights } from "./insights/RunInsights.tsx";
import { MemberChat } from "./members/MemberChat.tsx";
import { ArchivedMembers, TeamList } from "./members/TeamList.tsx";
import { memberPlace, runTabPlace } from "./places.ts";
import { MemberTasks } from "./tasks/MemberTasks.tsx";
import { WorkflowsTab } from "./workflows/WorkflowsTab.tsx";
import "./run.css";

/**
 * `as const` keeps the ids as literal types, so the tabs' values can be checked against the type
 * of the place and not just as strings.
 */
const TABS = [
  ["team", "My team"],
  ["hire", "Hire"],
  ["workflows", "Workflows"],
  ["insights", "Insights"],
] as const;

export function RunPage() {
  const team = useCloudQuery(["team-members"], listTeamMembers);
  // Roles are loaded with `refreshEvery` switched off, unlike the team above, which keeps the
  // query's default.
  const roles = useCloudQuery(["run-roles"], listRunRoles, { refreshEvery: false });
  const [tab, setTab] = usePlace(runTabPlace);
  // Stays set while other tabs are shown, so coming back to "Hire" leads to the form for the same
  // role until it is cancelled or finished.
  const [chosenRole, setChosenRole] = useState<RunRole | null>(null);
  const [opened, setOpened] = usePlace(memberPlace);
  // The place holds an id and a view, and the member itself is looked up in the current list. So
  // the views get fresh data, and an id that isn't in the list, also while it loads, leaves the
  // tabs showing.
  const member = team.data?.find(({ id }) => id === opened?.id);

  if (member && opened) {
    // Leaving reloads the team, so the list picks up what changed while the member was open.
    const onBack = () => {
      setOpened(null);
      void team.reload();
    };
    // Switches between chat and tasks for the same member. Both views are keyed by the member's
    // id, so another member starts with fresh state.
    const show = (view: "chat" | "tasks") => setOpened({ id: member.id, view });
    return (
      <div className="run suite-frame">
        {opened.view === "chat" ? (
          <MemberChat
            key={member.id}
            member={member}
            onBack={onBack}
            onTasks={() => show("tasks")}
            onAnswered={() => void team.reload()}
          />
        ) : (
          <MemberTasks
            key={member.id}
            member={member}
            team={team}
            onBack={onBack}
            onChat={() => show("chat")}
          />
        )}
      </div>
    );
  }

  // Archiving is a change of status and not a deletion, which is why `onRestore` below can undo it
  // by setting "active" again.
  const archive = async ({ id, name }: TeamMember) => {
    const message = "It takes no more work. You can restore it below the team.";
    if (await confirmAction({ title: `Archive ${name}?`, message, confirmLabel: "Archive" }))
      await team.act(() => updateTeamMember(id, { status: "archived" }));
  };
  // While the roles are loading, or if there are none, the sentence reads on without a number.
  // With 12 roles it says " — from 12 roles".
  const count = roles.data?.length ? ` — from ${roles.data.length} roles` : "";
  // `ArchivedMembers` is keyed by the team's length, so it is mounted anew when that number
  // changes, as when going from 5 members to 4.
  return (
    <div className="run suite-frame">
      <SuiteHeader
        title="Run"
        summary={`Hire VAROs — AI agents that work for your business${count}, and hand them work.`}
      />
      <SuiteTabs tabs={TABS} value={tab} onChange={setTab} label="Run" />
      <SuiteError text={team.error ?? roles.error} />
      {tab === "team" && (
        <>
          <TeamList
            members={team.data}
            onOpen={(id) => setOpened({ id, view: "chat" })}
            onArchive={(member) => void archive(member)}
            onHire={() => setTab("hire")}
          />
          <ArchivedMembers
            key={team.data?.length}
            onRestore={({ id }) => team.act(() => updateTeamMember(id, { status: "active" }))}
          />
        </>
      )}
      {tab === "hire" &&
        (chosenRole ? (
          <HireForm
            role={chosenRole}
            onCancel={() => setChosenRole(null)}
            onDone={({ id }) => {
              // Clearing the role first means that the hire tab shows the catalog again on the
              // next visit, not the finished form.
              setChosenRole(null);
              setTab("team");
              // The new member is opened after the reload, because the lookup above needs it in
              // `team.data`. Until then the team tab is on screen.
              void team.reload().then(() => setOpened({ id, view: "chat" }));
            }}
          />
        ) : (
          <RoleCatalog roles={roles.data ?? []} onChoose={setChosenRole} />
        ))}
      {tab === "workflows" && <WorkflowsTab members={team.data ?? []} />}
      {tab === "insights" && <RunInsights />}
    </div>
  );
}
