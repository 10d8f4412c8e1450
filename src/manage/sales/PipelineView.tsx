/*
 * Shows the deals as cards on a board with a column per stage, and opens one in a drawer. The
 * columns of the answer are renamed to what the board works with, then matched to the fixed list
 * of stages for drawing. Moving a card stores its stage and spot, with a question in between when
 * the deal is newly lost. Changes in the drawer reload the board.
 */
import { useState } from "react";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { AddForm } from "../../app/suite/AddForm.tsx";
import { CardBoard } from "../../app/suite/cardBoard/CardBoard.tsx";
import type { BoardSpot } from "../../app/suite/cardBoard/places.ts";
import { useBoardQuery } from "../../app/suite/cardBoard/useBoardQuery.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { markedPlace } from "../../app/suite/useMark.ts";
import { usePlace } from "../../app/usePlace.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { formatDay } from "../../lib/format/time.ts";
import { DEAL_STAGES, type DealSummary } from "../../lib/manage/sales.ts";
import { dealPlace } from "../places.ts";
import { askWhyLost } from "./askWhyLost.ts";
import { createDeal, getSalesPipeline, moveDeal } from "./client.ts";
import { DealDrawer } from "./DealDrawer.tsx";

export function PipelineView() {
  const [onlyMine, setOnlyMine] = useState(false);
  const [openDeal, setOpenDeal] = usePlace(dealPlace);
  const { data, error, act, reload, showEarlier } = useBoardQuery(
    ["sales-pipeline", onlyMine],
    async ({ won, lost }) => {
      const columns = await getSalesPipeline(onlyMine, won, lost);
      // Only the names change: a stage becomes the column's `id` and its deals the `cards`. The
      // other fields, such as `amount` and `weighted`, are carried along for the summaries and
      // totals.
      return { columns: columns.map(({ stage: id, deals: cards, ...column }) => ({ id, cards, ...column })) };
    },
    { keepsAnswer: true },
  );
  // Answers whether the move was made. `stage` is the id of the target column, and `spot` is what
  // remains of the place within it.
  const move = async (deal: DealSummary, { column: stage, ...spot }: BoardSpot) => {
    // A lost deal that only gets another place has its reason.
    if (stage !== "lost" || deal.lost_reason) {
      // Passes the existing reason along, so a move within the lost column keeps it.
      return act(() => moveDeal(deal.id, stage, spot, deal.lost_reason));
    }
    // The move is sent from within the question, with the reason just given, and the board is read
    // again after it. No `act` is involved, so the reload has to be asked for here.
    const reason = await askWhyLost(deal.id, (why) => moveDeal(deal.id, stage, spot, why).then(reload));
    // Without a reason there was no move, and the board gets false.
    return Boolean(reason);
  };
  return (
    <>
      <div className="suite-bar">
        <CheckField checked={onlyMine} onChange={setOnlyMine}>
          My deals
        </CheckField>
        {data && <p>{totalsOf(data.columns)}</p>}
        <AddForm
          label="New deal"
          action="Deal"
          onAdd={(title) => act(async () => markedPlace.set((await createDeal({ title })).id))}
        />
      </div>
      <SuiteError text={error} />
      <div className="suite-split">
        <CardBoard
          label="Deals"
          columns={DEAL_STAGES.map(([id, name]) => {
            // Columns follow the list of stages and not the answer, so all of them stand there,
            // empty, before the data arrives or when a stage is missing from it.
            const { cards = [], amount = 0, earlier } = data?.columns.find((one) => one.id === id) ?? {};
            // Earlier deals are only counted, not among the cards: 12 cards and 30 earlier ones
            // make 42.
            const count = cards.length + (earlier?.count ?? 0);
            return { id, name, cards, earlier, summary: `${count} · ${formatCurrency(amount)}` };
          })}
          onShowEarlier={showEarlier}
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

/**
 * Company and close date are left out when the deal has none, so no empty element takes up space
 * in the row.
 */
const drawDeal = ({ title, amount, currency, account_name, close_date }: DealSummary) => (
  <>
    <span>{title}</span>
    <small className="board-facts">
      <span>{formatCurrency(amount, currency)}</span>
      {account_name && <span>{account_name}</span>}
      {close_date && <span>{formatDay(close_date)}</span>}
    </small>
  </>
);

/**
 * Adds up the columns and not the cards, so it relies on the sums the server gives for each stage.
 */
function totalsOf(columns: readonly { id: string; amount: number; weighted: number }[]): string {
  // Won and lost deals are decided and don't count. Two open columns of 1000 and 3000, weighted
  // 200 and 1500, give 4000 and 1700, whatever the won column holds.
  const open = columns.filter(({ id }) => id !== "won" && id !== "lost");
  const sum = (of: "amount" | "weighted") => open.reduce((total, column) => total + column[of], 0);
  return `Open ${formatCurrency(sum("amount"))} · weighted ${formatCurrency(sum("weighted"))}`;
}
