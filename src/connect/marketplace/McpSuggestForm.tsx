/*
 * Takes a suggestion for a server, sends it and then says thanks. The fields live in a draft, and
 * two states choose between three looks: the plain form, the form after a failure with a way to
 * open an issue, and the thanks once a name is held in sent. After a failure sending is closed,
 * and the same fields go into the issue's address instead.
 */
import { useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import {
  EMPTY_MCP_SUGGESTION,
  isEndpoint,
  isSendable,
  type McpSuggestion,
  sendSuggestion,
  suggestionIssueUrl,
} from "./suggestion.ts";

export function McpSuggestForm({ onClose }: { onClose(): void }) {
  const [form, setForm, sendOnce] = useDraft("suggested MCP server", EMPTY_MCP_SUGGESTION);
  /** The name of what was suggested. */
  const [sent, setSent] = useState("");
  const { busy, error, run } = useAction();
  // Changes the notice, the button and what submitting does.
  const hasFailed = error !== null;
  // Ties a control to one key of the form: field("url") gives its value and a handler that copies
  // the form with only url changed.
  const field = (name: keyof McpSuggestion) => ({
    value: form[name],
    onChange: (event: { target: { value: string } }) => setForm({ ...form, [name]: event.target.value }),
  });
  const send = () =>
    run(async () => {
      // Must succeed before the rest: when it throws, the next two lines are skipped, so the text
      // stays, and the error reaches useAction.
      await sendOnce(() => sendSuggestion(form));
      setSent(form.name.trim());
      // Empties the fields for the next suggestion. The name for the thanks was taken from the
      // form as it was sent.
      setForm(EMPTY_MCP_SUGGESTION);
    });
  if (sent)
    return (
      <div className="market-suggest" role="status">
        <strong>
          <Icon name="check" size={14} /> Thanks — {sent} is in the queue.
        </strong>
        <p>
          We verify every suggested server by connecting to it before it goes in the catalog, so it may take a
          few days to appear.
        </p>
        <Button onClick={onClose}>Done</Button>
      </div>
    );
  return (
    <form
      className="market-suggest"
      onSubmit={(event) => {
        // Keeps the browser from loading the page anew.
        event.preventDefault();
        // Enter in a field can submit too, so what the button depends on is checked here again.
        if (!hasFailed && isSendable(form)) void send();
      }}
    >
      <div className="market-suggest-head">
        <strong>Recommend an MCP server</strong>
        <IconButton icon="x" label="Close" onClick={onClose} />
      </div>
      {hasFailed ? (
        <p role="alert">
          Couldn't reach Tarnwick — you may be signed out or offline. Your suggestion is kept below; open it
          as an issue instead.
        </p>
      ) : (
        <p>Missing something? Tell us and we'll verify it and add it for everyone.</p>
      )}
      <TextField label="Name" placeholder="Acme" autoFocus {...field("name")} />
      <TextField
        label="Endpoint or command"
        placeholder="https://mcp.example.com/mcp  ·  npx -y @acme/mcp"
        error={
          form.url.trim() && !isEndpoint(form.url) ? (
            <>
              Needs an <code>https://</code> URL or a launch command such as <code>npx -y @acme/mcp</code>.
            </>
          ) : undefined
        }
        {...field("url")}
      />
      <TextField
        label="Homepage or docs"
        placeholder="https://docs.example.com (optional)"
        {...field("homepage")}
      />
      <TextArea
        label="What would you use it for?"
        rows={3}
        placeholder="Optional, but it helps us prioritise."
        {...field("reason")}
      />
      {hasFailed ? (
        <Button onClick={() => void openExternalUrl(suggestionIssueUrl(form))}>Open as an issue</Button>
      ) : (
        <Button type="submit" variant="primary" busy={busy} disabled={!isSendable(form)}>
          {busy ? "Sending…" : "Send suggestion"}
        </Button>
      )}
    </form>
  );
}
