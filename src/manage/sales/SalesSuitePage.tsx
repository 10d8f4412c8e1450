import { useState } from "react";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { AccountsView } from "./AccountsView.tsx";
import { ForecastView } from "./ForecastView.tsx";
import { PipelineView } from "./PipelineView.tsx";

const VIEWS = { pipeline: PipelineView, forecast: ForecastView, accounts: AccountsView };

export function SalesSuitePage() {
  const [view, setView] = useState<keyof typeof VIEWS>("pipeline");
  const View = VIEWS[view];
  return (
    <div className="suite-page">
      <SuiteTabs
        label="Sales views"
        tabs={[
          ["pipeline", "Pipeline"],
          ["forecast", "Forecast"],
          ["accounts", "Accounts"],
        ]}
        value={view}
        onChange={setView}
      />
      <View />
    </div>
  );
}
