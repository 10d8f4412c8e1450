/*
 * Switches by tabs between people, leave and checklists. The people and the HR settings are loaded
 * here, above the views, because more than one of them needs each, and are handed down as props.
 */
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { hrViewPlace } from "../places.ts";
import { ChecklistsView } from "./ChecklistsView.tsx";
import { getHrSettings, searchHrPeople } from "./client.ts";
import { PeopleDirectory } from "./PeopleDirectory.tsx";
import { TimeOffView } from "./TimeOffView.tsx";
import "./hr.css";

export function HrSuitePage() {
  const [view, setView] = usePlace(hrViewPlace);
  const { data: people, error } = useCloudQuery(["hr-people"], () => searchHrPeople());
  // Without loaded settings one counts as outside HR, so the controls for HR appear a moment late
  // instead of showing to everybody at first.
  const isHr = useCloudQuery(["hr-settings"], getHrSettings).data?.is_hr ?? false;
  // The directory waits for the people. The checklists don't: they get an empty list until then,
  // which they can be drawn with.
  return (
    <div className="suite-page">
      <SuiteTabs
        label="HR views"
        tabs={[
          ["people", "People"],
          ["leave", "Leave"],
          ["checklists", "On/offboarding"],
        ]}
        value={view}
        onChange={setView}
      />
      <SuiteError text={error} />
      {view === "people" && people && <PeopleDirectory people={people} />}
      {view === "leave" && <TimeOffView isHr={isHr} />}
      {view === "checklists" && <ChecklistsView isHr={isHr} people={people ?? []} />}
    </div>
  );
}
