/*
 * Renders the row of pills in the composer: one for the chat's mode, one for its running loop, a
 * button for each pinned skill, and a menu for pinning. Pins, modes and loops live in stores
 * outside React. The handlers call the stores' functions, and the result comes back through the
 * subscriptions, not through local state. A plain click on a pinned skill is the exception: it
 * goes to the parent by `onPickSkill`. The menu gets its pins from `SkillPills`, so that pills and
 * check marks agree.
 */
import { type MouseEvent, useEffect, useRef, useState } from "react";
import {
  getSkillMode,
  listSkillCommandNames,
  loadPinnedSkills,
  onPinnedSkillsChanged,
  setSkillMode,
  subscribeSkillModes,
  togglePinnedSkill,
} from "../../../agents/commands/index.ts";
import { findSlashCommand } from "../../../agents/commands/registry.ts";
import {
  formatLoopInterval,
  loadSessionLoops,
  stopSessionLoop,
  subscribeSessionLoops,
} from "../../../agents/sessionLoops.ts";
import { Icon } from "../../../app/icons/Icon.tsx";
import { MenuCheckRow } from "../../../app/menu/MenuRows.tsx";
import { Popup } from "../../../app/popup/Popup.tsx";
import { useStored } from "../../../app/useStored.ts";

interface Props {
  agentId: string;
  onPickSkill(name: string): void;
}

/** What goes on by itself in this chat, and the skills that the user has at hand. */
export function SkillPills({ agentId, onPickSkill }: Props) {
  const pinned = useStored(onPinnedSkillsChanged, loadPinnedSkills);
  const [mode, setMode] = useState(() => getSkillMode(agentId));
  // The callback holds on to `agentId`, so the subscription has to be made anew when the chat
  // changes. A change brings no value along: the mode of this chat is read again each time.
  useEffect(() => subscribeSkillModes(() => setMode(getSkillMode(agentId))), [agentId]);
  // The store has the loops of other chats too. Without one for this agent the result is undefined
  // and the pill is left out.
  const loop = useStored(subscribeSessionLoops, loadSessionLoops).find((entry) => entry.agentId === agentId);
  // Called while rendering, it gives the handler for one skill. An ⌥-click sets the mode and
  // leaves the message alone.
  const press = (skill: string) => (event: MouseEvent) => {
    if (event.altKey) setSkillMode(agentId, skill);
    else onPickSkill(skill);
  };
  return (
    <div className="composer-pills">
      {mode && (
        <RunningPill
          text={`Mode: /${mode}`}
          tip="Applied to every message in this chat"
          removeLabel="Remove mode"
          onRemove={() => setSkillMode(agentId, null)}
        />
      )}
      {loop && (
        <RunningPill
          text={`↻ every ${formatLoopInterval(loop.everyMs)}`}
          tip={`${loop.prompt}\nRuns so far: ${loop.runs}\nGoes on while this window is open, whatever it shows`}
          removeLabel="Stop loop"
          onRemove={() => stopSessionLoop(agentId)}
        />
      )}
      {pinned.map((skill) => (
        <button
          key={skill}
          type="button"
          className="composer-pill"
          data-tip={`${findSlashCommand(skill)?.summary ?? ""}\nStart the message with /${skill} · ⌥-click to use as this chat's mode`}
          onClick={press(skill)}
        >
          /{skill}
        </button>
      ))}
      <PinMenu pinned={pinned} />
    </div>
  );
}

interface RunningPillProps {
  text: string;
  tip: string;
  removeLabel: string;
  onRemove(): void;
}

/**
 * The pill is a span because it holds a button, and HTML allows no button within another.
 */
function RunningPill({ text, tip, removeLabel, onRemove }: RunningPillProps) {
  return (
    <span className="composer-pill is-on" data-tip={tip}>
      {text}
      <button type="button" className="composer-remove" aria-label={removeLabel} onClick={onRemove}>
        <Icon name="x" size={11} />
      </button>
    </span>
  );
}

/**
 * The row's handler changes the pin but not `open`, so it doesn't close the menu by itself.
 */
function PinMenu({ pinned }: { pinned: string[] }) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  return (
    <>
      <button
        ref={button}
        type="button"
        className="composer-pill"
        data-tip="Pin skills here"
        aria-label="Pin skills here"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        +
      </button>
      {open && (
        <Popup anchor={button} role="menu" aria-label="Pinned skills" onClose={() => setOpen(false)}>
          {listSkillCommandNames().map((name) => (
            <MenuCheckRow
              key={name}
              label={`/${name}`}
              checked={pinned.includes(name)}
              onClick={() => togglePinnedSkill(name)}
            />
          ))}
        </Popup>
      )}
    </>
  );
}
