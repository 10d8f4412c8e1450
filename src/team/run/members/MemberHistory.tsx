/*
 * Shows the stored versions of one member's settings and lets somebody restore one. A restore goes
 * through the caller's act, so the parent runs the change. The query's key holds the whole member
 * record rather than the id alone, so a member that comes back with other fields is asked for
 * under a new key, which brings in the version just made.
 */
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { VersionHistory } from "../../../app/suite/VersionHistory.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { listMemberHistory, restoreMemberVersion } from "../client.ts";

/**
 * Counted in characters of the instructions and cut without a mark: 300 characters show as the
 * first 240, 100 show whole.
 */
const MOST_SHOWN = 240;

interface MemberHistoryProps {
  member: TeamMember;
  act(change: () => Promise<unknown>): Promise<boolean>;
}

export function MemberHistory({ member, act }: MemberHistoryProps) {
  // Each change of the member makes a version.
  const history = useCloudQuery(["run-history", member], () => listMemberHistory(member.id));
  return (
    <section aria-label="Settings history">
      <h4>Settings history</h4>
      <SuiteError text={history.error} />
      <VersionHistory
        versions={history.data}
        nameOf={({ version }) => `v${version}`}
        isFirstCurrent
        onRestore={({ version }) => act(() => restoreMemberVersion(member.id, version))}
      >
        {({ snapshot, author, created_at, note }) => (
          <>
            {[snapshot.name, author ?? "someone", formatDateTime(created_at), note]
              .filter(Boolean)
              .join(" · ")}
            {snapshot.instructions && <p>{snapshot.instructions.slice(0, MOST_SHOWN)}</p>}
          </>
        )}
      </VersionHistory>
    </section>
  );
}
