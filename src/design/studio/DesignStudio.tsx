import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { StudioCatalog } from "../../lib/design/records.ts";
import { getStudioCatalog } from "./client.ts";
import { StudioResults } from "./StudioResults.tsx";
import { ToolForm } from "./ToolForm.tsx";
import { STUDIO_TOOL_GROUPS } from "./tools.ts";
import { useStudio } from "./useStudio.ts";
import "./studio.css";

/** One tool at a time: what it takes at the left, what it made at the right. */
export function DesignStudio() {
  const { data, error } = useCloudQuery(["studio"], getStudioCatalog);
  if (!data) return <p className="suite-hint">{error ?? "Loading the studio…"}</p>;
  return <StudioPanes catalog={data} />;
}

function StudioPanes({ catalog }: { catalog: StudioCatalog }) {
  const studio = useStudio(catalog);
  const groups = STUDIO_TOOL_GROUPS.map(([group, label]) => ({
    label,
    tools: catalog.tools.filter((tool) => tool.group === group),
  }));
  return (
    <div className="studio">
      <nav className="studio-tools" aria-label="Tools">
        {groups
          .filter(({ tools }) => tools.length > 0)
          .map(({ label, tools }) => (
            <section key={label}>
              <h3>{label}</h3>
              {tools.map(({ id, label: name, summary }) => (
                <button
                  key={id}
                  type="button"
                  aria-pressed={id === studio.tool?.id}
                  data-tip={summary}
                  data-tip-side="right"
                  onClick={() => studio.chooseTool(id)}
                >
                  {name}
                </button>
              ))}
            </section>
          ))}
      </nav>
      <ToolForm catalog={catalog} studio={studio} />
      <StudioResults catalog={catalog} studio={studio} />
    </div>
  );
}
