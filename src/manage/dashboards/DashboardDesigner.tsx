/*
 * Turns a described wish into a dashboard in two steps: the form has designDashboard make a draft
 * from the text, and the draft is then shown for the user to create or discard. Nothing reaches
 * onCreate before that confirmation. Both steps go through the same run, so they share one busy
 * state and one error, which appears at the text field.
 */
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import type { DashboardDraft } from "../../lib/manage/dashboards.ts";
import { designDashboard } from "./client.ts";

interface DashboardDesignerProps {
  /** Answers whether it worked; else the draft stays. */
  onCreate(content: Pick<DashboardDraft, "title" | "widgets">): Promise<boolean>;
}

/** A dashboard from a sentence. */
export function DashboardDesigner({ onCreate }: DashboardDesignerProps) {
  const [text, setText] = useDraft("wish for a dashboard", "");
  const [draft, setDraft, sendOnce] = useDraft<DashboardDraft | null>("designed dashboard", null);
  const { busy, error, run } = useAction();
  // Counts the trimmed text, which is also what is sent: two letters between spaces are still too
  // short.
  const canBuild = text.trim().length >= 3 && !busy;

  const create = async ({ title, widgets }: DashboardDraft) => {
    // Only the title and widgets are passed on; the draft's note is just for reading here. When
    // the answer is false, both the draft and the text stay, so the user can try again without a
    // new design.
    if (!(await onCreate({ title, widgets }))) return;
    setDraft(null);
    setText("");
  };
  return (
    <div className="dash-designer">
      <form
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // An earlier draft stays in view until the new one arrives, and also when the request
          // fails, since setDraft runs after the await.
          if (canBuild) void run(async () => setDraft(await designDashboard(text.trim())));
        }}
      >
        <TextField
          aria-label="Describe a dashboard"
          placeholder="Describe a dashboard, e.g. “how is the AI team doing this month?”"
          maxLength={1000}
          spellCheck
          value={text}
          error={error}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" icon="sparkles" disabled={!canBuild}>
          {busy && !draft ? "Building…" : "Build"}
        </Button>
      </form>
      {draft && (
        <section className="suite-panel" aria-label="Draft">
          <strong>{draft.title}</strong>
          <ul>
            {draft.widgets.map(({ title, metric, kind }) => (
              <li key={`${metric} ${kind} ${title}`}>{title}</li>
            ))}
          </ul>
          {draft.note && <p className="suite-hint">{draft.note}</p>}
          <div className="suite-bar">
            <Button
              variant="primary"
              busy={busy}
              onClick={() => void run(() => sendOnce(() => create(draft)))}
            >
              Create dashboard
            </Button>
            <Button variant="quiet" onClick={() => setDraft(null)}>
              Discard
            </Button>
          </div>
        </section>
      )}
    </div>
  );
}
