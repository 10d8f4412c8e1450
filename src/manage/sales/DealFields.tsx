/*
 * Draws the fields of a deal that can be edited, and a choice of agents if there are any. Nothing
 * is stored here: each edit goes to the parent together with the value it was based on. The stage
 * "lost" takes a path of its own, because the parent must get a reason first.
 */
import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { SavedField } from "../../app/controls/SavedField.tsx";
import type { TeamMember } from "../../lib/agentTeam/records.ts";
import {
  DEAL_STAGES,
  type Deal,
  type DealChange,
  type DealRead,
  type DealStage,
} from "../../lib/manage/sales.ts";

interface DealFieldsProps {
  deal: Deal;
  agents: readonly TeamMember[];
  /** `read`: what it was based on. Answers whether it worked. */
  onChange(change: DealChange, read: DealRead): Promise<boolean>;
  /** The user marks the deal as lost, which needs a reason first. */
  onLose(read: DealRead): void;
  /**
   * Called with the id of the chosen agent, not its name.
   */
  onAsk(agentId: string): void;
}

export function DealFields({ deal, agents, onChange, onLose, onAsk }: DealFieldsProps) {
  const setStage = (stage: DealStage) => {
    // Holds the reason as well as the stage, because marking a deal as lost changes both.
    const read = { stage: deal.stage, lost_reason: deal.lost_reason };
    // No change is sent on this path; the parent does that once it has the reason.
    if (stage === "lost") onLose(read);
    else void onChange({ stage }, read);
  };
  // The fields deliver text, so both the new value and the one read are converted alike before
  // they're handed on: "12.50" becomes 12.5, and a cleared date becomes null.
  return (
    <div className="suite-drawer-fields">
      <ChoiceField
        label="Stage"
        value={deal.stage}
        choices={DEAL_STAGES}
        onChange={(stage) => setStage(stage as DealStage)}
      />
      <SavedField
        of={`amount of ${deal.id}`}
        label="Amount"
        type="number"
        min={0}
        step={0.01}
        value={String(deal.amount)}
        onSave={(text, read) => onChange({ amount: Number(text) }, { amount: Number(read) })}
      />
      <SavedField
        of={`close date of ${deal.id}`}
        label="Close date"
        type="date"
        value={deal.close_date ?? ""}
        onSave={(date, read) => onChange({ close_date: date || null }, { close_date: read || null })}
      />
      {agents.length > 0 && (
        <ChoiceField
          label="Ask an AI agent"
          value=""
          placeholder="Choose an agent…"
          choices={agents.map(({ id, name }) => [id, name])}
          onChange={onAsk}
        />
      )}
    </div>
  );
}
