import { Button } from "../../app/controls/Button.tsx";
import { failureNote } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import { MOST_LISTED } from "../../services/git/pullRequests.ts";

/** What GitHub has not answered. */
export class Failure {
  readonly reason: string;
  constructor(error: unknown) {
    this.reason = messageOf(error);
  }
}

/** In the place of what could not be read. */
export const NotRead = ({ failure, onRetry }: { failure: Failure; onRetry(): void }) => (
  <NoteLine note={failureNote(failure.reason)}>
    <Button onClick={onRetry}>Try again</Button>
  </NoteLine>
);

/** Below a list that may go on. */
export const MoreOnGitHub = ({ list }: { list: readonly unknown[] }) =>
  list.length < MOST_LISTED ? null : <p>These are the newest {list.length}. The filter finds all others.</p>;
