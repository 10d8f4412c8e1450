/*
 * Shows a server's request as a form and sends back what the user decides. What is typed goes into
 * begun, which lives outside the component, so a form that is drawn anew finds its values again.
 * All three buttons end in send, which answers the server first, then marks the card as settled,
 * and only then forgets the values. Once there is an outcome, it takes the place of the form.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Codicon } from "../../app/icons/Codicon.tsx";
import { useAction } from "../../app/useAction.ts";
import { usePlace } from "../../app/usePlace.ts";
import { resolveMcpElicitation } from "../../services/mcp/index.ts";
import { createPlace } from "../../services/places.ts";
import type { ElicitCard } from "../rows/types.ts";
import { useKeptState } from "../state/keptState.tsx";
import { ElicitationField } from "./ElicitationField.tsx";
import { coerceElicitationContent, fieldsOf, initialValues } from "./elicitationContent.ts";

type Action = NonNullable<ElicitCard["resolved"]>;
const OUTCOMES: Record<Action, string> = { accept: "Answered", decline: "Declined", cancel: "Cancelled" };

/** Half-filled forms, by their requests. Not among the drafts, which are stored: a server may ask for a key. */
const begun = createPlace<Readonly<Record<string, Record<string, string>>>>({});

/** A form that an MCP server wants filled in before it goes on. */
export function ElicitationCard({ card }: { card: ElicitCard }) {
  const { id, server, message, schema } = card;
  const fields = fieldsOf(schema);
  // Until something is typed there is no entry for this id, and the initial values stand in. The
  // first change stores them all together with the changed one.
  const [{ [id]: values = initialValues(fields) }, setBegun] = usePlace(begun);
  const [sentAction, setSentAction] = useKeptState<Action | undefined>("sent", undefined);
  const { busy, error, run } = useAction();
  // What the card itself says comes first; the action sent from here fills the time until then.
  const action = card.resolved ?? sentAction;
  // Anything falsy means that the form is still open. Expiry counts only when no action is known.
  const outcome = action ? OUTCOMES[action] : card.expired && "Not answered";

  // Everything happens inside run, and in this order: when the conversion or the answer fails, the
  // lines after it are skipped, so the form stays with its values and can be sent again.
  const send = (action: Action) =>
    run(async () => {
      // Only an accepted form carries content; declining and cancelling send none of what was
      // typed.
      const content = action === "accept" ? coerceElicitationContent(fields, values) : undefined;
      await resolveMcpElicitation(id, action, content);
      setSentAction(action);
      // Read again after the wait, since another form may have been filled in meanwhile; the
      // values from before would undo that.
      const { [id]: _, ...others } = begun.get();
      setBegun(others);
    });
  // Blanks alone don't fill a required field, but "false" does, as it is a text like any other
  // here.
  const isIncomplete = fields.some(({ name, required }) => required && !values[name]?.trim());
  return (
    <section className={`request-card ${outcome ? "is-settled" : ""}`} aria-label={`${server}: ${message}`}>
      <header className="request-head">
        <Codicon name="server" size={14} />
        <span className="request-title">{server}</span>
        <span className="request-tag">{outcome || "needs an answer"}</span>
      </header>
      {message && <p className="request-detail">{message}</p>}
      {!outcome && (
        <form
          className="request-form"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void send("accept");
          }}
        >
          {fields.length === 0 && (
            <p className="request-detail">
              The server asked without saying what it wants. Declining is safe.
            </p>
          )}
          {fields.map(({ name, schema: field, required }) => (
            <ElicitationField
              key={name}
              name={name}
              schema={field}
              required={required}
              value={values[name] ?? ""}
              onChange={(value) => setBegun({ ...begun.get(), [id]: { ...values, [name]: value } })}
            />
          ))}
          {error && (
            <p className="request-error" role="alert">
              {error}
            </p>
          )}
          <div className="request-actions">
            <Button type="submit" variant="primary" disabled={busy || isIncomplete}>
              {fields.length === 0 ? "Allow" : "Send"}
            </Button>
            <Button disabled={busy} onClick={() => void send("decline")}>
              Decline
            </Button>
            <Button disabled={busy} onClick={() => void send("cancel")}>
              Cancel
            </Button>
          </div>
        </form>
      )}
    </section>
  );
}
