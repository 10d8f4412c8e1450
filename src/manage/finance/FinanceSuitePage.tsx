/*
 * Switches by tabs between lists of spend requests and the budgets. The chosen tab is kept by
 * `usePlace`, and the finance settings decide whether the two common tabs or all four are offered.
 * The notice is set from within the spend view but held here, so that it outlasts a change of tab.
 */
import { useState } from "react";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import type { SpendScope } from "../../lib/manage/finance.ts";
import { financeViewPlace } from "../places.ts";
import { BudgetsView } from "./BudgetsView.tsx";
import { getFinanceSettings } from "./client.ts";
import { SpendView } from "./SpendView.tsx";

type FinanceView = SpendScope | "budgets";

const VIEWS: [FinanceView, string][] = [
  ["mine", "My requests"],
  ["to_approve", "To approve"],
];
const FINANCE_VIEWS: typeof VIEWS = [...VIEWS, ["all", "All spend"], ["budgets", "Budgets"]];

export function FinanceSuitePage() {
  const [view, setView] = usePlace(financeViewPlace);
  /** What has become of the last request that was submitted. */
  const [notice, setNotice] = useState("");
  // Until this has answered, `data` is undefined, so the page starts with the shorter row of tabs
  // and gains the finance ones afterwards.
  const { data, error } = useCloudQuery(["finance-settings"], getFinanceSettings);
  return (
    <div className="suite-page">
      <SuiteTabs
        label="Finance views"
        tabs={data?.is_finance ? FINANCE_VIEWS : VIEWS}
        value={view}
        onChange={setView}
      />
      <SuiteError text={error} />
      {notice && <p role="status">{notice}</p>}
      {view === "budgets" ? <BudgetsView /> : <SpendView scope={view} onNotice={setNotice} />}
    </div>
  );
}
