/*
 * Hires a new team member for a chosen role. What is typed lives in a draft with one object for
 * all fields, and each input merges its own change into it. On submit the texts are checked and
 * turned into the terms of the hire, the request goes out through the draft's sendOnce, and after
 * success the draft is reset before the parent gets the new member. A thrown error ends the submit
 * early and leaves the fields as they were.
 */
import type { FormEvent } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { RunRole, TeamMember } from "../../../lib/agentTeam/records.ts";
import { hireTeamMember } from "../client.ts";
import { NO_AMOUNT, readAmount } from "../figures.ts";

/**
 * Pairs of a number of hours and its label: a week is 7 × 24 = 168. The preset "24" in the form
 * has to be one of these.
 */
const REVIEW_TIMES = [
  [4, "4 hours"],
  [24, "1 day"],
  [72, "3 days"],
  [168, "1 week"],
] as const;

interface HireFormProps {
  role: RunRole;
  onDone(member: TeamMember): void;
  onCancel(): void;
}

export function HireForm({ role, onDone, onCancel }: HireFormProps) {
  // The state of an untouched form, used again to clear it after a hire. Budget and hours are
  // strings because they hold what the inputs show; they become numbers only on submit.
  const start = { name: role.name, instructions: "", budget: "", isReviewed: false, hours: "24" };
  // The draft's name contains the slug of the role, so that text typed for one role doesn't turn
  // up in the form for another.
  const [fields, setFields, sendOnce] = useDraft(`new ${role.slug}`, start);
  const { name, instructions, budget, isReviewed, hours } = fields;
  // Merges into the latest fields rather than those of this render, so that two changes in quick
  // succession don't undo each other.
  const change = (changes: Partial<typeof start>) => setFields((now) => ({ ...now, ...changes }));
  const { busy, error, run } = useAction();

  const hire = async (event: FormEvent) => {
    event.preventDefault();
    await run(async () => {
      const monthly_budget_usd = readAmount(budget);
      // Only undefined is an error. An empty field gives null, which means no limit and is sent as
      // such, whereas "ten" gives undefined and stops here before anything is sent. A test for
      // falsy values would wrongly refuse both null and 0.
      if (monthly_budget_usd === undefined) throw new Error(NO_AMOUNT);
      // The hours go along even when no review is wanted: an untouched form sends 24 together with
      // review_required false.
      const terms = { monthly_budget_usd, review_required: isReviewed, review_sla_hours: Number(hours) };
      const member = { role_slug: role.slug, name: name.trim(), instructions, ...terms };
      const hired = await sendOnce(() => hireTeamMember(member));
      // Comes after the await, so a failed hire keeps the draft and the user can try again without
      // retyping.
      setFields(start);
      onDone(hired);
    });
  };

  return (
    <form className="suite-card run-form" onSubmit={hire}>
      <div>
        <h3>Hire {role.name}</h3>
        <p className="suite-hint">{role.description}</p>
      </div>
      <TextField
        label="Name"
        autoFocus
        maxLength={120}
        value={name}
        onChange={({ target }) => change({ name: target.value })}
      />
      <TextArea
        label="What it should know about your business (optional)"
        placeholder="Who you sell to, tone of voice, tools you use, things to avoid…"
        maxLength={4000}
        value={instructions}
        onChange={({ target }) => change({ instructions: target.value })}
      />
      <TextField
        label="Monthly budget in USD (optional)"
        inputMode="decimal"
        value={budget}
        onChange={({ target }) => change({ budget: target.value })}
      />
      <CheckField checked={isReviewed} onChange={(on) => change({ isReviewed: on })}>
        A manager reviews its work before it counts as done
      </CheckField>
      {isReviewed && (
        <div>
          <ChoiceField
            label="Review within"
            value={hours}
            choices={REVIEW_TIMES}
            onChange={(hours) => change({ hours })}
          />
          <p className="suite-hint">Admins are told when a review is overdue.</p>
        </div>
      )}
      <SuiteError text={error} />
      <div className="suite-bar">
        <Button type="submit" variant="primary" busy={busy} disabled={!name.trim()}>
          Hire
        </Button>
        <Button variant="quiet" disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
