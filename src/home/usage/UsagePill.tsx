/*
 * Opens a popup with the usage pools and the credit controls from a button that says whether it is
 * open. The state of `useUsage` is held here and handed down, so the controls and the refresh
 * button work on the same record. Each opening loads it anew.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { Popup } from "../../app/popup/Popup.tsx";
import { CreditControls } from "./CreditControls.tsx";
import { UsagePoolBar } from "./UsagePoolBar.tsx";
import { useUsage } from "./useUsage.ts";
import "./usagePill.css";

/** What the account has used in this billing cycle, behind a small button. */
export function UsagePill() {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Held outside the popup, so the last record outlasts its closing and is shown at once on the
  // next opening while a fresh one loads.
  const usage = useUsage();
  const { record, isLoading } = usage;
  const toggle = () => {
    // Loads on opening only. The promise isn't awaited, so the popup appears at once; the loading
    // flag is set in the same step, and a first opening begins with "Loading…" and not with the
    // request to sign in.
    if (!isOpen) void usage.load();
    setOpen(!isOpen);
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`usage-pill ${isOpen ? "is-open" : ""}`}
        data-tip="Usage — included pool balances + on-demand billing"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={toggle}
      >
        <Icon name="gauge" size={13} />
        Usage
      </button>
      {isOpen && (
        <Popup
          anchor={button}
          placement={{ align: "end", gap: 8 }}
          onClose={() => setOpen(false)}
          role="dialog"
          aria-label="Usage this cycle"
          className="usage-menu"
        >
          <header className="usage-head">
            <strong>Usage this cycle</strong>
            <IconButton
              icon="refresh"
              size={13}
              label="Refresh"
              disabled={isLoading}
              onClick={() => void usage.load()}
            />
          </header>
          {!record && <p>{isLoading ? "Loading…" : "Sign in to view usage."}</p>}
          {record?.pools.map((pool) => (
            <UsagePoolBar key={pool.pool} pool={pool} />
          ))}
          {record && <CreditControls usage={usage} record={record} />}
        </Popup>
      )}
    </>
  );
}
