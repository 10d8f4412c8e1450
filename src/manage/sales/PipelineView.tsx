import { useState } from "react";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { AddForm } from "../../app/suite/AddForm.tsx";
import { CardBoard } from "../../app/suite/cardBoard/CardBoard.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useNewest } from "../../app/suite/useNewest.ts";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { formatDay } from "../../lib/format/time.ts";
import { DEAL_STAGES, type DealSummary, type PipelineColumn } from "../../lib/manage/sales.ts";
import { dealPlace } from "../places.ts";
import { askWhyLost } from "./askWhyLost.ts";
import { createDeal, getSalesPipeline, moveDeal } from "./client.ts";
import { DealDrawer } from "./DealDrawer.tsx";

export function PipelineView() {
  const [onlyMine, setOnlyMine] = useState(false);
  const [openDeal, setOpenDeal] = usePlace(dealPlace);
  const { newest, showEarlier } = useNewest("deals");
  const { data, error, act, reload } = useCloudQuery(
    ["sales-pipeline", onlyMine, newest],
    () => getSalesPipeline(onlyMine, newest),
    { keepsAnswer: true },
  );
  const move = async (deal: DealSummary, stage: string, rank: number) => {
    if (stage !== "lost") return void (await act(() => moveDeal(deal.id, stage, rank)));
    await askWhyLost(deal.id, (reason) => moveDeal(deal.id, stage, rank, reason).then(reload));
  };
  const columnOf = (stage: string) => data?.find((column) => column.stage === stage);
  return (
    <>
      <div className="suite-bar">
        <CheckField checked={onlyMine} onChange={setOnlyMine}>
          My deals
        </CheckField>
        {data && <p>{totalsOf(data)}</p>}
        <AddForm label="New deal" action="Deal" onAdd={(title) => act(() => createDeal({ title }))} />
      </div>
      <SuiteError text={error} />
      <div className="suite-split">
        <CardBoard
          label="Deals"
          columns={DEAL_STAGES.map(([id, name]) => {
            const { deals = [], amount = 0, earlier } = columnOf(id) ?? {};
            const count = deals.length + (earlier?.count ?? 0);
            return {
              id,
              name,
              cards: deals,
              summary: `${count} · ${formatCurrency(amount)}`,
              earlier: earlier && { ...earlier, onShow: showEarlier },
            };
          })}
          nameOf={({ title }) => title}
          selected={openDeal}
          onOpen={({ id }) => setOpenDeal(id)}
          onMove={move}
        >
          {drawDeal}
        </CardBoard>
        {openDeal && (
          <DealDrawer
            key={openDeal}
            id={openDeal}
            onClose={() => setOpenDeal(null)}
            onChange={() => void reload()}
          />
        )}
      </div>
    </>
  );
}

const drawDeal = ({ title, amount, currency, account_name, close_date }: DealSummary) => (
  <>
    <span>{title}</span>
    <small>
      <span>{formatCurrency(amount, currency)}</span>
      {account_name && ` · ${account_name}`}
      {close_date && (
        <>
          {" · "}
          <span>{formatDay(close_date)}</span>
        </>
      )}
    </small>
  </>
);

function totalsOf(columns: readonly PipelineColumn[]): string {
  const open = columns.filter(({ stage }) => stage !== "won" && stage !== "lost");
  const sum = (of: "amount" | "weighted") => open.reduce((total, column) => total + column[of], 0);
  return `Open ${formatCurrency(sum("amount"))} · weighted ${formatCurrency(sum("weighted"))}`;
}
