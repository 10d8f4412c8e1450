/*
 * Lists a repository's open issues next to a form for a new one, with buttons to close an issue or
 * start working on it. A change of the filter text makes a new `load`, which the effect runs after
 * a pause in typing; Enter, Refresh and a finished create or close call it directly. Create, close
 * and start share one `work`, whose `busy` disables their buttons and whose note appears under the
 * form. A turn counter lets only the latest request set the list.
 */
import { type FormEvent, useCallback, useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { useDraft } from "../../app/useDraft.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { useWork } from "../../app/work/useWork.ts";
import { closeIssue, createIssue, type IssueSummary, listIssues } from "../../services/git/issues.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { ask } from "../repository/ask.ts";
import { Failure, MoreOnGitHub, NotRead } from "./NotRead.tsx";
import { startWorkingOnIssue } from "./startWorkingOnIssue.ts";

const NO_ISSUE = { title: "", body: "" };
/**
 * Pause after the last keystroke before the list is read. Typing `bug` with 100 ms between the
 * letters sends one request, 350 ms after the `g`.
 */
const TYPING_MS = 350;

export function IssuesMode({ root, shown }: { root: string; shown: boolean }) {
  const [query, setQuery] = useState(() => loadSettings().issueQuery);
  const [issues, setIssues] = useState<IssueSummary[] | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  // The draft's name contains the root, so the texts for two repositories don't share one.
  const [form, setForm] = useDraft(`new issue in ${root}`, NO_ISSUE);
  const work = useWork();
  const turn = useRef(0);
  const load = useCallback(async () => {
    // Each call takes the next number, and only the holder of the highest may write state. If call
    // 1 for `bu` answers after call 2 for `bug` has begun, 1 is not 2 and its list is dropped.
    const mine = ++turn.current;
    // A rejection becomes a `Failure` value, so the turn check below covers errors as well as
    // lists.
    const found = await listIssues("open", root, query).catch((error: unknown) => new Failure(error));
    if (mine !== turn.current) return;
    setFailure(found instanceof Failure ? found : null);
    // A failure leaves the earlier rows in place, with the notice above them.
    if (!(found instanceof Failure)) setIssues(found);
  }, [root, query]);
  useEffect(() => {
    // While hidden, nothing is read by itself. Being shown again reads the list anew, and the old
    // rows stay until the answer comes.
    if (!shown) return;
    const timer = setTimeout(() => void load(), TYPING_MS);
    return () => clearTimeout(timer);
  }, [shown, load]);

  const create = async (event: FormEvent) => {
    event.preventDefault();
    // Set by `send` while `work.run` is under way. The message is passed as a function because a
    // plain string would be built before the address is known.
    let url = "";
    const send = async () => {
      const result = await createIssue(form.title.trim(), form.body.trim(), root);
      url = result.url ?? "";
      return result;
    };
    // Only a success clears the form, so a failed send keeps title and text for another try.
    if (await work.run(send, () => `Created: ${url}`)) setForm(NO_ISSUE);
    // After a failure the issue may be there all the same, and only GitHub's answer got lost.
    await load();
  };
  const close = async (number: number) => {
    if (!(await ask(`Close issue #${number}?`, "Close Issue", false))) return;
    if (await work.run(() => closeIssue(number, root), `Closed #${number}.`)) await load();
  };
  return (
    <>
      <div className="prs-list">
        <TextField
          icon="search"
          aria-label="Filter issues"
          placeholder="Filter issues (e.g. label:bug assignee:me)…"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={(event) => event.key === "Enter" && void load()}
        />
        <div className="prs-rows">
          {failure && <NotRead failure={failure} onRetry={() => void load()} />}
          {!issues && !failure && <p>Loading…</p>}
          {issues?.length === 0 && <p>No open issues.</p>}
          {issues?.map((issue) => (
            <IssueRow
              key={issue.number}
              issue={issue}
              busy={work.busy}
              onStart={() =>
                void work.run(
                  () => startWorkingOnIssue(issue, root),
                  (output) => output,
                )
              }
              onCloseIssue={() => void close(issue.number)}
            />
          ))}
          {issues && <MoreOnGitHub list={issues} />}
        </div>
      </div>
      <form className="prs-detail" aria-label="New Issue" onSubmit={create}>
        <h3>New Issue</h3>
        <TextField
          aria-label="Title"
          placeholder="Issue title"
          value={form.title}
          onChange={(event) => setForm({ ...form, title: event.target.value })}
        />
        <TextArea
          rows={8}
          aria-label="Description"
          placeholder="Describe the issue… (Markdown supported)"
          value={form.body}
          onChange={(event) => setForm({ ...form, body: event.target.value })}
        />
        <div className="prs-actions">
          <Button type="submit" variant="primary" disabled={work.busy || !form.title.trim()}>
            Create Issue
          </Button>
          <Button disabled={work.busy} onClick={() => void load()}>
            Refresh
          </Button>
        </div>
        <NoteLine note={work.note} onDismiss={() => work.setNote(null)} />
      </form>
    </>
  );
}

interface IssueRowProps {
  issue: IssueSummary;
  busy: boolean;
  onStart(): void;
  onCloseIssue(): void;
}

/**
 * Open stays enabled while `busy`, as it doesn't go through the shared `work`.
 */
const IssueRow = ({ issue, busy, onStart, onCloseIssue }: IssueRowProps) => (
  <section className="prs-issue" aria-label={`#${issue.number} ${issue.title}`}>
    <span className="prs-title">
      #{issue.number} {issue.title}
    </span>
    <small>
      {issue.author}
      {issue.labels.length > 0 && ` · ${issue.labels.join(", ")}`}
    </small>
    <div className="prs-actions">
      <Button icon="external-link" onClick={() => void openExternalUrl(issue.url)}>
        Open
      </Button>
      <Button disabled={busy} data-tip="Create a branch and start working on this issue" onClick={onStart}>
        Start Working
      </Button>
      <Button disabled={busy} onClick={onCloseIssue}>
        Close
      </Button>
    </div>
  </section>
);
