import type { StudioCatalog } from "../../lib/design/records.ts";
import { StudioResults } from "./StudioResults.tsx";
import { ToolForm } from "./ToolForm.tsx";
import { ToolList, toolGroupsOf } from "./ToolList.tsx";
import { useStudio } from "./useStudio.ts";
import { useStudioCatalog } from "./useStudioCatalog.ts";
import "./studio.css";

/** One tool at a time: what it takes at the left, what it made at the right. */
export function DesignStudio() {
  const { data, error } = useStudioCatalog();
  if (!data) return <p className="suite-hint">{error ?? "Loading the studio…"}</p>;
  return <StudioPanes catalog={data} />;
}

function StudioPanes({ catalog }: { catalog: StudioCatalog }) {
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
