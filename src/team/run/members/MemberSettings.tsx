import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { type MemberChange, type TeamMember, updateTeamMember } from "../client.ts";
import { BackButton } from "./BackButton.tsx";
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
  const [showsHistory, setShowsHistory] = useState(false);
  const others = team.filter(({ id }) => id !== member.id);
  const reports = others.filter(({ reports_to }) => reports_to === member.id).map(({ name }) => name);
  const change = (fields: MemberChange) => void act(() => updateTeamMember(member.id, fields));
  return (
    <>
      <header className="suite-bar">
        <BackButton onClick={onBack}>Team</BackButton>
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
      </div>
      {showsHistory && <MemberHistory member={member} act={act} />}
    </>
  );
}
