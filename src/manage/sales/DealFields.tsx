import { ChoiceField } from "../../app/controls/ChoiceField.tsx";
import { SavedField } from "../../app/controls/SavedField.tsx";
import type { TeamMember } from "../../lib/agentTeam/records.ts";
import { DEAL_STAGES, type Deal, type DealChange, type DealStage } from "../../lib/manage/sales.ts";
import { askWhyLost } from "./askWhyLost.ts";

interface DealFieldsProps {
  deal: Deal;
  agents: readonly TeamMember[];
  onChange(change: DealChange): void;
  onAsk(agentId: string): void;
}

export function DealFields({ deal, agents, onChange, onAsk }: DealFieldsProps) {
  const setStage = async (stage: DealStage) => {
    if (stage !== "lost") return onChange({ stage });
    const lost_reason = await askWhyLost();
    if (lost_reason) onChange({ stage, lost_reason });
  };
  return (
    <div className="suite-drawer-fields">
      <ChoiceField
        label="Stage"
        value={deal.stage}
        choices={DEAL_STAGES}
        onChange={(stage) => void setStage(stage as DealStage)}
      />
      <SavedField
        label="Amount"
        type="number"
        min={0}
        step="any"
        value={String(deal.amount)}
        onSave={(text) => {
          const amount = Number(text);
          if (amount >= 0 && amount !== deal.amount) onChange({ amount });
        }}
      />
      <SavedField
        label="Close date"
        type="date"
        value={deal.close_date ?? ""}
        onSave={(date) => onChange({ close_date: date || null })}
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
