/*
 * Renders two number fields for each priority, the hours to the first reply and to the resolution.
 * A changed field reports functions on the pair, not a finished pair, so that the other number is
 * taken from the state at saving.
 */
import { SavedField } from "../../../app/controls/SavedField.tsx";
import { capitalize } from "../../../lib/format/capitalize.ts";
import type { ServiceDeskSettings } from "../../../lib/manage/desk.ts";

type Target = ServiceDeskSettings["sla"][string];

type Update = (target: Target) => Target;

interface TargetFieldsProps {
  projectId: string;
  sla: ServiceDeskSettings["sla"];
  disabled: boolean;
  onSave(priority: string, update: Update, began: Update): void;
}

export const TargetFields = ({ projectId, sla, disabled, onSave }: TargetFieldsProps) =>
  Object.entries(sla).map(([priority, [firstReply, resolution]]) => {
    // The last parameter places a number in the pair: for [4, 24], typing 2 as first reply gives
    // [2, 24], as resolution [4, 2].
    const field = (what: string, hours: number, update: (typed: number) => Update) => (
      <SavedField
        of={`${priority} ${what} of ${projectId}`}
        type="number"
        min={1}
        max={2160}
        aria-label={`${priority} ${what} hours`}
        disabled={disabled}
        value={String(hours)}
        onSave={(text, read) => {
          // Empty text becomes 0 and other text NaN; both are falsy and return the message instead
          // of saving.
          const typed = Number(text);
          if (!typed) return "Enter a number of hours.";
          // The same builder makes both functions, once with the new number and once with the one
          // read before.
          if (typed !== hours) onSave(priority, update(typed), update(Number(read)));
        }}
      />
    );
    return (
      <div key={priority} className="desk-target">
        <span>{capitalize(priority)}</span>
        {field("first reply", firstReply, (typed) => ([, other]) => [typed, other])}
        {field("resolution", resolution, (typed) => ([other]) => [other, typed])}
      </div>
    );
  });
