/*
 * Has the stored board compared with the brand kit and lists what differs in a dialog. Checking
 * first makes sure that all changes are stored; mending goes through the session's `replace`,
 * which puts the corrected board in place of the open one. Both run inside `attempt`.
 */
import { useState } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { Modal } from "../../../../app/controls/Modal.tsx";
import { useSelected } from "../../../../app/useSelected.ts";
import type { BrandCheckResult, BrandIssue } from "../../../../lib/design/records.ts";
import { applyBrandKit, checkBoardBrand } from "../../client.ts";
import { useBoardSession } from "../SessionContext.ts";

/** Colours and fonts that aren't those of the brand kit, and a way to mend all of them. */
export function BrandCheckButton() {
  const { id, attempt, replace, requireSaved, saving, tell } = useBoardSession();
  // Edits can still arrive while the dialog is open, so the button that mends is disabled until
  // they are saved.
  const isSaved = useSelected(saving, ({ save }) => save === "saved");
  // Null means that the dialog is closed. A result without issues still opens it, to say that all
  // is well.
  const [result, setResult] = useState<BrandCheckResult | null>(null);
  const check = () =>
    attempt(async () => {
      // The cloud looks at what it has.
      await requireSaved("checked");
      setResult(await checkBoardBrand(id));
    });
  const fix = () =>
    attempt(async () => {
      await replace((version) => applyBrandKit(id, version));
      // The list describes the board before it was mended, so the dialog closes along with it.
      setResult(null);
      tell("Snapped the board to the brand kit. Use History to go back.");
    });
  const issues = result?.issues ?? [];
  return (
    <>
      <Button variant="quiet" onClick={check}>
        Check brand
      </Button>
      {result && (
        <Modal
          title={`Brand check · ${result.kit}`}
          onClose={() => setResult(null)}
          footer={
            issues.length > 0 && (
              <Button
                variant="primary"
                disabled={!isSaved}
                data-tip={isSaved ? undefined : "Wait for your changes to save"}
                onClick={fix}
              >
                Fix all {issues.length}
              </Button>
            )
          }
        >
          {issues.length === 0 && <p>Everything uses the kit’s colours and fonts.</p>}
          <ul className="board-issues">
            {issues.map((issue, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
              <li key={index}>{textOf(issue)}</li>
            ))}
          </ul>
        </Modal>
      )}
    </>
  );
}

/**
 * A layer "Title" with problem "font", value "Arial" and suggestion "Inter" gives "Title: font
 * Arial → Inter". Other problems are named by their field, or "colour" if it is empty, and an
 * empty value reads "default".
 */
const textOf = ({ name, problem, field, value, suggest }: BrandIssue) =>
  `${name}: ${problem === "font" ? "font" : field || "colour"} ${value || "default"} → ${suggest}`;
