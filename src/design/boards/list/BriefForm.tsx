/*
 * Collects a brief, a format and a designer, and hands them to onSubmit as one request. The three
 * values are kept as drafts under their own names. The formats come from the templates, without
 * the blank one, and the designers from useDesignAgents. The text is cleared only after a success,
 * while format and role stay for the next brief.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import type { BoardTemplate } from "../../../lib/design/records.ts";
import type { generateBoard } from "../client.ts";
import { useDesignAgents } from "../useDesignAgents.ts";

interface BriefFormProps {
  templates: readonly BoardTemplate[];
  isBusy: boolean;
  /** Answers whether it worked; else the text stays. */
  onSubmit(brief: Parameters<typeof generateBoard>[0]): Promise<boolean>;
}

/**
 * Counted after trimming, so "  ab " has 2 characters and can't be sent.
 */
const SHORTEST = 3;

/** Has a board designed from a few words. */
export function BriefForm({ templates, isBusy, onSubmit }: BriefFormProps) {
  const agents = useDesignAgents();
  const [text, setText, sendOnce] = useDraft("brief for a board", "");
  // Format and role hold ids, not the names on show; the format is sent as template_id.
  const [format, setFormat] = useDraft("format of a board", "social-square");
  const [role, setRole] = useDraft("role for a board", "designer");
  const brief = text.trim();
  const canSubmit = !isBusy && brief.length >= SHORTEST;
  const submit = async () => {
    // A falsy answer leaves the text in place, so the user can try again without typing it anew.
    if (await sendOnce(() => onSubmit({ brief, template_id: format, role }))) setText("");
  };
  return (
    <form
      onSubmit={(event) => {
        // Comes before the check, because the browser would otherwise submit the form itself and
        // load the page again, even when the brief is too short.
        event.preventDefault();
        if (canSubmit) void submit();
      }}
    >
      <h3>Ask a designer for a new board</h3>
      <TextArea
        aria-label="Brief"
        rows={2}
        maxLength={4000}
        placeholder="e.g. Announce our spring sale: 30% off everything until Sunday"
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <div className="board-brief">
        <ChoiceField
          label="Format"
          value={format}
          choices={templates.filter(({ id }) => id !== "blank").map(({ id, name }) => [id, name] as const)}
          onChange={setFormat}
        />
        <ChoiceField
          label="Designer"
          value={role}
          choices={agents.map(({ id, name }) => [id, name] as const)}
          onChange={setRole}
        />
        <Button type="submit" variant="primary" icon="sparkles" busy={isBusy} disabled={!canSubmit}>
          {isBusy ? "Designing…" : "Design it"}
        </Button>
      </div>
    </form>
  );
}
