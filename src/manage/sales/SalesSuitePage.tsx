/*
 * Draws a tab bar above one sales view and keeps both on the single value held by usePlace.
 */
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { usePlace } from "../../app/usePlace.ts";
import { salesViewPlace } from "../places.ts";
import { AccountsView } from "./AccountsView.tsx";
import { ForecastView } from "./ForecastView.tsx";
import { PipelineView } from "./PipelineView.tsx";

/**
 * The keys must match the tab ids below and the values salesViewPlace can give, because the lookup
 * has no fallback.
 */
const VIEWS = { pipeline: PipelineView, forecast: ForecastView, accounts: AccountsView };

export function SalesSuitePage() {
  const [view, setView] = usePlace(salesViewPlace);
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
