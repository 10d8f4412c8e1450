/*
 * Shows the open checklists with items to tick off and, for HR, the form that starts a new one.
 * Form and checkboxes make their changes through the `act` of a single query, which also supplies
 * the error shown between them. The people are needed twice: as choices in the form, and to turn
 * the assignee's id on an item into a name.
 */
import { CheckField } from "../../app/controls/CheckField.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useMark } from "../../app/suite/useMark.ts";
import { type CloudQuery, useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatDay } from "../../lib/format/time.ts";
import type { ChecklistItem, HrPerson, OnboardingChecklist } from "../../lib/manage/hr.ts";
import { ChecklistForm } from "./ChecklistForm.tsx";
import { listChecklists, startChecklist, toggleChecklistItem } from "./client.ts";

interface ChecklistsViewProps {
  isHr: boolean;
  people: readonly HrPerson[];
}

export function ChecklistsView({ isHr, people }: ChecklistsViewProps) {
  const { data, error, act } = useCloudQuery(["hr-checklists"], () => listChecklists());
  // A list still loading is undefined and shows neither sections nor the empty state; that one
  // needs a loaded list of length 0. The hint to start one “above” is for HR alone, as others have
  // no form there.
  return (
    <>
      {isHr && (
        <ChecklistForm people={people} onStart={(checklist) => act(() => startChecklist(checklist))} />
      )}
      <SuiteError text={error} />
      {data?.length === 0 && (
        <EmptyState icon="list-checks" title="No open checklists.">
          {isHr && <p>Start one above when somebody joins or leaves. IT gets its part as issues.</p>}
        </EmptyState>
      )}
      {data?.map((checklist) => (
        <ChecklistSection key={checklist.id} checklist={checklist} people={people} act={act} />
      ))}
    </>
  );
}

interface ChecklistSectionProps {
  checklist: OnboardingChecklist;
  people: readonly HrPerson[];
  /**
   * Only `act` is passed down, so the section doesn't depend on what the query loads.
   */
  act: CloudQuery<unknown>["act"];
}

/**
 * Keeps no state of its own: each checkbox is given `item.done` as loaded, and a tick sends the
 * wanted value along with the ids of checklist and item.
 */
function ChecklistSection({ checklist, people, act }: ChecklistSectionProps) {
  const { id, kind, subject_name, starts_on, items } = checklist;
  return (
    <section {...useMark<HTMLElement>(id)} className="hr-section">
      <h3>
        {kind === "onboarding" ? "Onboarding" : "Offboarding"}: {subject_name}
        {starts_on && ` · ${formatDay(starts_on)}`}
      </h3>
      <ul className="suite-rows">
        {items.map((item) => (
          <li key={item.id} className="suite-row">
            <CheckField
              checked={item.done}
              onChange={(done) => void act(() => toggleChecklistItem(id, item.id, done))}
            >
              {item.title}
            </CheckField>
            <small>
              {ownerOf(item, people)}
              {item.due_on && ` · due ${formatDay(item.due_on)}`}
            </small>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Names who has to do an item.
 */
function ownerOf({ owner, it_issue_id, assignee_user_id }: ChecklistItem, people: readonly HrPerson[]) {
  // Comes first because an item of IT is described by its issue: even if it had an assignee, that
  // name wouldn't be shown.
  if (owner === "it") return it_issue_id ? "IT issue filed" : "IT";
  // “Unassigned” stands for any id that isn't found in `people`. That covers an item without an
  // assignee, but also one whose person isn't in the list, as while the page still passes an empty
  // one.
  return people.find(({ user_id }) => user_id === assignee_user_id)?.name ?? "Unassigned";
}
