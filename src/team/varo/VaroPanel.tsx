/*
 * Lays out the assistant's page: a header, settings that fold out, and three tabs. useVaroStatus
 * supplies the state of the device, which decides what the settings offer, and whether answers are
 * made here, which goes on to AskView. The wrapper gives the panel the account's email as its key,
 * so a change of account mounts everything anew.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../app/controls/Button.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { usePlace } from "../../app/usePlace.ts";
import { getAccount } from "../../services/account.ts";
import { AskView } from "./ask/AskView.tsx";
import { LocalModelPicker } from "./device/LocalModelPicker.tsx";
import { useVaroStatus } from "./device/useVaroStatus.ts";
import { OperatorSetup } from "./operator/OperatorSetup.tsx";
import { varoTabPlace } from "./places.ts";
import { CourseList } from "./training/CourseList.tsx";
import { VaroHotkeyToggle } from "./VaroHotkeyToggle.tsx";
import "./varoPanel.css";

/**
 * The first of each pair is the value that the tab state holds and the comparisons below use; the
 * second is the label.
 */
const TABS = [
  ["ask", "Ask"],
  ["training", "Training"],
  ["computer", "Use my computer"],
] as const;

/** What one person asked isn't there for the next. */
export const VaroPanel = () => <Panel key={getAccount()?.email} />;

function Panel() {
  const { status, settings, answersHere } = useVaroStatus();
  // Kept as a place, unlike the fold of the settings, which is plain state and closed again after
  // each mount.
  const [tab, setTab] = usePlace(varoTabPlace);
  const [showsSettings, setShowsSettings] = useState(false);
  const field = useRef<HTMLTextAreaElement>(null);
  // Three cases matter below: "off" leaves the model picker out, "required" keeps the settings
  // open whatever the button says, and with anything else the button decides.
  const { device, email_address: address } = status;
  // The settings and the conversation are hidden by attribute and stay mounted, so their work and
  // state go on. The other two tabs are mounted only while chosen and lose their local state on
  // leaving.
  return (
    <div className="varo suite-frame">
      <div className="varo-head">
        <SuiteHeader
          title="VARO"
          summary="Ask about anything in your workspace. Answers come only from documents you can open, with the sources numbered."
        />
        <IconButton
          icon="settings"
          label="Settings of VARO"
          aria-expanded={showsSettings}
          onClick={() => setShowsSettings(!showsSettings)}
        />
      </div>
      {/* Hidden, it still finds the model that answers on this computer. */}
      <div className="varo-settings" hidden={!showsSettings && device !== "required"}>
        <VaroHotkeyToggle />
        {address && (
          <p className="suite-hint">
            You can also email questions to <a href={`mailto:${address}`}>{address}</a>.
          </p>
        )}
        {device !== "off" && <LocalModelPicker device={settings} required={device === "required"} />}
      </div>
      <SuiteTabs tabs={TABS} value={tab} onChange={setTab} label="VARO" />
      {/* Hidden, the conversation goes on. */}
      <div className="varo-tab" hidden={tab !== "ask"}>
        <AskView
          field={field}
          answersHere={answersHere}
          hint="Files you upload are added to VARO's index once their malware scan is clean. Private files stay visible only to you."
        />
      </div>
      {tab === "training" && <CourseList />}
      {tab === "computer" && <OperatorSetup />}
    </div>
  );
}
