/*
 * Lists the company's holidays and lets HR add and remove them. Either way a complete new list is
 * built from the loaded one and given to `save`, which stores it and then calls `onChange`. The
 * holiday being added is a draft until its save has worked. Those outside HR see the list without
 * controls, or nothing if it is empty.
 */
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useDraft } from "../../app/useDraft.ts";
import { formatDay } from "../../lib/format/time.ts";
import type { Holiday } from "../../lib/manage/hr.ts";
import { getHrSettings, saveHrSettings } from "./client.ts";

interface CompanyHolidaysProps {
  isHr: boolean;
  /** Everybody's days off are counted anew. */
  onChange(): void;
}

const EMPTY: Holiday = { date: "", name: "" };

/** The list is saved as a whole: it can't be changed before it was read. */
export function CompanyHolidays({ isHr, onChange }: CompanyHolidaysProps) {
  const { data, error, busy, act } = useCloudQuery(["hr-settings"], getHrSettings);
  const [added, setAdded] = useDraft("company holiday", EMPTY);
  // Below this line `data` is set, which `save` relies on. The hooks stand above it, since React
  // needs the same ones called on every render.
  if (!data) return <SuiteError text={error} />;
  const { holidays } = data;
  // HR gets the section even when it is empty, as the form for the first holiday is in it.
  if (holidays.length === 0 && !isHr) return null;
  const save = async (list: Holiday[]) => {
    // The loaded settings go along with the list that was made from them.
    const isSaved = await act(() => saveHrSettings(list, data));
    // Told only after a success: a failed save changes nothing that would have to be counted anew.
    if (isSaved) onChange();
    return isSaved;
  };
  const add = async () => {
    // A second save begun while one is running would be built from the same old list, and so lack
    // the first one's change. A date and a name that isn't blank are needed as well; without them
    // the submit does nothing.
    if (busy || !added.date || !added.name.trim()) return;
    // The draft is emptied only once it is stored, so that a failure doesn't cost the typed text.
    if (await save([...holidays, added])) setAdded(EMPTY);
  };
  // A holiday has no id, so date and name together make the key. Removing compares the objects
  // themselves, which takes out the very entry that was clicked, even if another has the same
  // name.
  return (
    <section className="hr-section">
      <h3>Company holidays</h3>
      <p className="suite-hint">Leave over these days isn't counted.</p>
      <SuiteError text={error} />
      <ul className="suite-rows">
        {holidays.map((holiday) => (
          <li key={`${holiday.date} ${holiday.name}`} className="suite-row">
            <span className="selectable">
              {formatDay(holiday.date)} · {holiday.name}
            </span>
            {isHr && (
              <Button
                variant="quiet"
                aria-label={`Remove ${holiday.name}`}
                disabled={busy}
                onClick={() => void save(holidays.filter((other) => other !== holiday))}
              >
                Remove
              </Button>
            )}
          </li>
        ))}
      </ul>
      {isHr && (
        <form
          className="suite-bar"
          onSubmit={(event) => {
            event.preventDefault();
            void add();
          }}
        >
          <TextField
            type="date"
            label="Holiday date"
            value={added.date}
            onChange={({ target }) => setAdded({ ...added, date: target.value })}
          />
          <TextField
            className="hr-note"
            aria-label="Name of the holiday"
            placeholder="Name (e.g. New Year's Day)"
            maxLength={80}
            value={added.name}
            onChange={({ target }) => setAdded({ ...added, name: target.value })}
          />
          <Button type="submit" icon="plus" disabled={busy}>
            Add holiday
          </Button>
        </form>
      )}
    </section>
  );
}
