/*
 * Draws a button with the present choice and, while open, a popup with the grouped options. The
 * choice itself belongs to the parent: picking a row reports its value through `onChange` and
 * closes the list, and the new label appears once the parent passes the value back. Only whether
 * the list is open is kept here. Opening by key also moves to the present choice, which opening by
 * pointer does not.
 */
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Icon, type IconName } from "../icons/Icon.tsx";
import { focusChoice, moveFocusByKey } from "../popup/listKeys.ts";
import { Popup } from "../popup/Popup.tsx";
import "./dropdown.css";

/**
 * One row of the list. The chosen one also lends its label, icon and hint to the trigger.
 */
export interface DropdownOption {
  /** Unique within the dropdown. */
  value: string;
  label: string;
  /**
   * A tooltip beside the row, or a line under its label with `showHints`.
   */
  hint?: string;
  icon?: IconName;
  disabled?: boolean;
}
/**
 * Options that stand together. Without a name they get no heading, and their place in the list
 * serves as the key.
 */
export interface DropdownGroup {
  group?: string;
  options: DropdownOption[];
}

export interface DropdownProps {
  /**
   * May be none of the options: the trigger then shows the placeholder.
   */
  value: string;
  groups: DropdownGroup[];
  /**
   * Also called when the option that is already chosen is picked again.
   */
  onChange(value: string): void;
  className?: string;
  /**
   * Tooltip of the trigger, before the hint and label of the choice. It names the list too where
   * `label` is missing.
   */
  title?: string;
  /** Stands before the choice, where that alone says too little: "Context". */
  subject?: string;
  /** Name for a screen reader, where no visible label stands beside it. */
  label?: string;
  align?: "left" | "right";
  /** Shown for a value that is none of the options. Default: "Select…". */
  placeholder?: string;
  /** Drawn below the options. */
  footer?: ReactNode;
  /** A last row that leads elsewhere. */
  lastRow?: { label: string; icon: IconName; run(): void };
  /** Hints under the labels instead of as tooltips. */
  showHints?: boolean;
  /**
   * Blocks the whole control, while `disabled` of an option blocks only its row.
   */
  disabled?: boolean;
}

/** The select control: a button with the choice, and a list of grouped options above the page. */
export function Dropdown(props: DropdownProps) {
  const {
    value,
    groups,
    onChange,
    className = "",
    title,
    label,
    align = "left",
    footer,
    lastRow,
    showHints,
    subject,
  } = props;
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  // Filled only while the list is open, as the popup is not rendered otherwise.
  const list = useRef<HTMLDivElement>(null);
  const id = useId();
  // Searches all groups in order. If two options shared a value, the first would be shown here,
  // but both rows would be marked as chosen.
  const selected = groups.flatMap((group) => group.options).find((option) => option.value === value);
  // The prefix from `useId` keeps the ids of several dropdowns with the same values apart. The
  // list names its chosen row by this id.
  const optionId = (option: DropdownOption) => `${id}-${option.value}`;

  const choose = (option: DropdownOption) => {
    onChange(option.value);
    setOpen(false);
  };
  const onTriggerKey = (event: KeyboardEvent) => {
    // The trigger can keep the focus while the list is open, for instance after a click, so its
    // keys are handed on to the list.
    if (open) moveFocusByKey(event, list.current);
    else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      // Keeps the arrow key from scrolling the page as well.
      event.preventDefault();
      openByKey();
    }
  };
  // The next arrow key then leads to the next choice, not to the present one.
  const openByKey = () => {
    // The list has to be in the page before the next line can move to a choice in it. A plain
    // `setOpen` would render only after this handler, with `list.current` still null.
    flushSync(() => setOpen(true));
    focusChoice(list.current);
  };

  // Enter and Space reach the trigger as a click with `detail` 0. On a closed list that goes
  // through `openByKey`, while a pointer's click, with 1 or more, just opens it. On an open list
  // both close it.
  return (
    <div className={`dd ${className}`}>
      <button
        ref={trigger}
        type="button"
        className={`dd-trigger ${open ? "is-open" : ""}`}
        disabled={props.disabled}
        data-tip={title ?? selected?.hint ?? selected?.label}
        aria-label={label && `${subject ?? label}: ${selected?.label ?? props.placeholder ?? "none"}`}
        aria-haspopup="listbox"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        // Keys press without a pointer.
        onClick={({ detail }) => (open || detail > 0 ? setOpen(!open) : openByKey())}
        onKeyDown={onTriggerKey}
      >
        {selected?.icon && <Icon name={selected.icon} size={13} />}
        <span className="dd-value">
          {subject && `${subject}: `}
          {selected?.label ?? props.placeholder ?? "Select…"}
        </span>
        <Icon name="chevron-down" size={14} className="dd-caret" />
      </button>
      {open && (
        <Popup
          ref={list}
          anchor={trigger}
          placement={{ gap: 5, align: align === "right" ? "end" : "start" }}
          onClose={() => setOpen(false)}
          takesFocus={false}
          matchWidth
          className={`dd-menu dd-portal ${showHints ? "has-hints" : ""}`}
          id={id}
          role="listbox"
          aria-label={label ?? title}
          aria-activedescendant={selected && optionId(selected)}
        >
          {groups.map((group, index) => (
            // biome-ignore lint/a11y/useSemanticElements: a group of a listbox, not of form fields
            <div key={group.group ?? index} role="group" aria-label={group.group}>
              {group.group && <div className="dd-group-label menu-label">{group.group}</div>}
              {group.options.map((option) => (
                <OptionRow
                  key={option.value}
                  id={optionId(option)}
                  option={option}
                  selected={option.value === value}
                  showHint={showHints}
                  onChoose={() => choose(option)}
                />
              ))}
            </div>
          ))}
          {lastRow && (
            <div className="dd-last">
              <button
                type="button"
                role="option"
                aria-selected={false}
                className="dd-item menu-row has-vendor"
                onClick={() => {
                  // This row stands for no value, so `onChange` is not called and it is never
                  // marked as chosen.
                  setOpen(false);
                  lastRow.run();
                }}
              >
                <Icon name={lastRow.icon} size={14} />
                <span className="menu-row-label">{lastRow.label}</span>
              </button>
            </div>
          )}
          {footer && <div className="dd-footer">{footer}</div>}
        </Popup>
      )}
    </div>
  );
}

interface OptionRowProps {
  id: string;
  option: DropdownOption;
  selected: boolean;
  showHint?: boolean;
  onChoose(): void;
}

/**
 * Draws an option as a button and leaves it to the dropdown what choosing it does. A disabled
 * option stays in the list but takes no press.
 */
function OptionRow({ id, option, selected, showHint, onChoose }: OptionRowProps) {
  const { label, hint, icon } = option;
  // Holds the hint only if it is to be drawn under the label. The tooltip is left out then, so
  // that the same words do not show twice.
  const hintBelow = showHint && hint;
  // A chosen option with an icon and no hint below gets "is-active" and "has-vendor". The spaces
  // left by empty parts do no harm in a class name.
  const state = `${selected ? "is-active" : ""} ${hintBelow ? "has-hint" : ""} ${icon ? "has-vendor" : ""}`;
  return (
    <button
      type="button"
      id={id}
      role="option"
      aria-selected={selected}
      disabled={option.disabled}
      className={`dd-item menu-row ${state}`}
      data-tip={hintBelow ? undefined : hint}
      data-tip-side="right"
      onClick={onChoose}
    >
      {icon && <Icon name={icon} size={14} />}
      <span className="menu-row-label">
        {label}
        {hintBelow && <small className="dd-hint">{hint}</small>}
      </span>
      {selected && <Icon name="check" size={14} />}
    </button>
  );
}
