import { useState } from "react";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { AddForm } from "../../../app/suite/AddForm.tsx";
import { capitalize } from "../../../lib/format/capitalize.ts";
import { SEVERITIES, type Severity } from "../../../lib/manage/observability.ts";

interface DeclareFormProps {
  /** Answers whether it worked; else the title stays. */
  onDeclare(incident: { title: string; severity: Severity }): Promise<boolean>;
}

export function DeclareForm({ onDeclare }: DeclareFormProps) {
  const [severity, setSeverity] = useState<Severity>("high");
  return (
    <div className="suite-bar">
      <Dropdown
        className="is-framed"
        label="Severity"
        value={severity}
        groups={toOptions(SEVERITIES.map((id) => [id, capitalize(id)]))}
        onChange={(id) => setSeverity(id as Severity)}
      />
      <AddForm
        label="Declare an incident — what's wrong?"
        action="Declare"
        onAdd={(title) => onDeclare({ title, severity })}
      />
    </div>
  );
}
