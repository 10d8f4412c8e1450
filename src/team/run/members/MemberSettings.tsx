/*
 * Edits how one member works: whom they report to, whether their work is reviewed, and which
 * repositories they may change. The first two are sent as soon as they change and are shown from
 * the member prop, so the new value appears once act has loaded the team again. The repositories
 * are typed into a draft instead and sent on submit. The history below works on the same member
 * and the same act.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useRecordDraft } from "../../../app/useDraft.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { listCodeRepositories } from "../../../services/controlPlane/teamMembers.ts";
import { type MemberChange, updateTeamMember } from "../client.ts";
import { MemberHistory } from "./MemberHistory.tsx";

interface MemberSettingsProps {
  member: TeamMember;
  team: readonly TeamMember[];
  /** Runs a change and loads the team again. */
  act(change: () => Promise<unknown>): Promise<boolean>;
  onBack(): void;
  onChat(): void;
}

export function MemberSettings({ member, team, act, onBack, onChat }: MemberSettingsProps) {
  // The history is mounted only while this is true, so its versions aren't asked for before
  // somebody opens it.
  const [showsHistory, setShowsHistory] = useState(false);
  // Nobody can be chosen as their own manager, so the member is left out of the choices.
  const others = team.filter(({ id }) => id !== member.id);
  // Direct reports only: if Mia reports to Lead and Nora to Mia, Lead's hint names Mia but not
  // Nora.
  const reports = others.filter(({ reports_to }) => reports_to === member.id).map(({ name }) => name);
  // Sends just the fields that were changed. Nothing here waits for the result, as the view
  // follows the member prop.
  const change = (fields: MemberChange) => void act(() => updateTeamMember(member.id, fields));
  return (
    <>
      <header className="suite-bar">
        <BackButton to="Team" onClick={onBack} />
        <h3>Tasks for {member.name}</h3>
        <span className="run-end suite-bar">
          <Button aria-expanded={showsHistory} onClick={() => setShowsHistory(!showsHistory)}>
            History
          </Button>
          <Button onClick={onChat}>Chat</Button>
        </span>
      </header>
      <div className="run-settings">
        <ChoiceField
          label="Reports to"
          value={member.reports_to ?? ""}
          choices={[["", "Nobody (top of the team)"], ...others.map(({ id, name }) => [id, name] as const)]}
          onChange={(id) => change({ reports_to: id || null })}
        />
        <div>
          <CheckField
            checked={member.review_required}
            onChange={(review_required) => change({ review_required })}
          >
            Review work before it's done
          </CheckField>
          {reports.length > 0 && <p className="suite-hint">Can delegate to {reports.join(", ")}</p>}
        </div>
        <CodeRepositories key={member.id} member={member} act={act} />
      </div>
      {showsHistory && <MemberHistory member={member} act={act} />}
    </>
  );
}

/**
 * Commas, spaces and line breaks all separate, in any number: "a/b,  c/d " gives a/b and c/d. The
 * filter drops the empty strings that split leaves at the ends, so a blank field gives an empty
 * list.
 */
const namesIn = (text: string) => text.split(/[\s,]+/).filter(Boolean);

function CodeRepositories({ member, act }: Pick<MemberSettingsProps, "member" | "act">) {
  const { fields, change, save } = useRecordDraft(`repositories of ${member.id}`, {
    text: member.build_repos.join(", "),
  });
  const { text } = fields;
  const [isSaved, setIsSaved] = useState(false);
  const { data: repositories = [] } = useCloudQuery(["code-repositories"], listCodeRepositories, {
    refreshEvery: false,
  });
  // Read from the text as it stands, not from the saved member, so a repository leaves the choices
  // as soon as its exact name is typed.
  const named = namesIn(text);
  const offered = repositories.filter(({ name }) => !named.includes(name));
  // Typing and picking both come through here, so "Saved" never stays beside a text that was
  // changed after the save.
  const write = (next: string) => {
    change({ text: next });
    setIsSaved(false);
  };
  return (
    <form
      className="run-code"
      onSubmit={async (event) => {
        event.preventDefault();
        // The update gets the new list and also the one that was read. Both go through namesIn, so
        // texts that differ only in spacing or commas give equal lists.
        const send = (typed: { text: string }, read: { text: string }) =>
          updateTeamMember(
            member.id,
            { build_repos: namesIn(typed.text) },
            { build_repos: namesIn(read.text) },
          );
        // act answers with a boolean, so "Saved" shows only after a save that worked.
        setIsSaved(await act(() => save(send)));
      }}
    >
      <TextField
        label="Can change code in"
        aria-label="Repositories this team member may change"
        placeholder="owner/repo, owner/other — empty means never"
        value={text}
        onChange={({ target }) => write(target.value)}
      />
      {offered.length > 0 && (
        <ChoiceField
          label="Add a repository"
          value=""
          placeholder="Repository…"
          choices={offered.map(({ name, label }) => [name, label] as const)}
          onChange={(name) => write([...named, name].join(", "))}
        />
      )}
      <Button type="submit">Save</Button>
      {isSaved && <span role="status">Saved</span>}
      <p className="suite-hint">It hands code changes to a cloud agent that opens a pull request.</p>
    </form>
  );
}
