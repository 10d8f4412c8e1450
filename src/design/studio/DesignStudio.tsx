/*
 * Loads the catalog of tools and then draws the tool list, the form and the results around one
 * shared studio state. The outer component chooses between loading, failure and the panes. The
 * inner one is mounted only with a catalog, so its hook never has to deal with a missing one.
 */
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import type { StudioCatalog } from "../../lib/design/records.ts";
import { StudioResults } from "./StudioResults.tsx";
import { ToolForm } from "./ToolForm.tsx";
import { ToolList, toolGroupsOf } from "./ToolList.tsx";
import { useStudio } from "./useStudio.ts";
import { useStudioCatalog } from "./useStudioCatalog.ts";
import "./studio.css";

/** One tool at a time: what it takes at the left, what it made at the right. */
export function DesignStudio() {
  const { data, error, reload } = useStudioCatalog();
  // Checked before the error: when both are there, the panes are shown and not the failure.
  if (data) return <StudioPanes catalog={data} />;
  if (!error) return <p className="suite-hint">Loading the studio…</p>;
  return (
    <EmptyState icon="circle-alert" title={error}>
      <Button onClick={() => void reload()}>Try again</Button>
    </EmptyState>
  );
}

function StudioPanes({ catalog }: { catalog: StudioCatalog }) {
  // Called once for all three panes. A result that is reused as input in one pane reaches the form
  // in the other through this object.
  const studio = useStudio(catalog);
  return (
    <div className="studio">
      <ToolList
        label="Tools"
        groups={toolGroupsOf(catalog.tools)}
        chosen={studio.tool?.id ?? ""}
        onChoose={studio.chooseTool}
      />
      <ToolForm catalog={catalog} studio={studio} />
      <StudioResults catalog={catalog} studio={studio} />
    </div>
  );
}
