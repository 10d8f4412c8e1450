/*
 * A form in one bar that declares an incident with a title and a severity. AddForm passes the
 * current severity and a function to change it to its child, which draws the dropdown. On adding,
 * title and severity are packed into one object for onDeclare, whose promise goes back to AddForm
 * as the outcome.
 */
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../app/controls/options.ts";
import { AddForm } from "../../../app/suite/AddForm.tsx";
import { capitalize } from "../../../lib/format/capitalize.ts";
import { SEVERITIES, type Severity } from "../../../lib/manage/observability.ts";

interface DeclareFormProps {
  /** Answers whether it worked; else the title stays. */
  onDeclare(incident: { title: string; severity: Severity }): Promise<boolean>;
}

export const DeclareForm = ({ onDeclare }: DeclareFormProps) => (
  <div className="suite-bar">
    <AddForm<Severity>
      label="Declare an incident — what's wrong?"
      action="Declare"
      usual="high"
      onAdd={(title, severity) => onDeclare({ title, severity })}
    >
      {(severity, choose) => (
        <Dropdown
          className="is-framed"
          label="Severity"
          value={severity}
          groups={toOptions(SEVERITIES.map((id) => [id, capitalize(id)]))}
          onChange={(id) => choose(id as Severity)}
        />
      )}
    </AddForm>
  </div>
);
