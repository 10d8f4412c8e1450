/** What pages of settings are built from: a heading, cards of rows, and a control at the end of each row. */
import { type ReactNode, useId } from "react";
import { Dropdown } from "./Dropdown.tsx";
import { SettingsFilter, useIsFound } from "./SettingsFilter.tsx";
import { Switch } from "./Switch.tsx";
import "./settingsRows.css";

export function SettingsPageHeader({ title, text }: { title: string; text?: ReactNode }) {
  return (
    <header className="settings-head">
      <h1>{title}</h1>
      {text && <p>{text}</p>}
    </header>
  );
}

interface SettingsSectionProps {
  title?: string;
  /** What holds for everything in it. */
  text?: string;
  children: ReactNode;
}

export function SettingsSection({ title, text, children }: SettingsSectionProps) {
  return (
    <SettingsFilter heading={title}>
      <section className="settings-section" aria-label={title}>
        {title && <h2>{title}</h2>}
        {text && <p className="settings-section-text">{text}</p>}
        <div className="settings-card">{children}</div>
      </section>
    </SettingsFilter>
  );
}

interface RowTexts {
  label: ReactNode;
  description?: ReactNode;
}
interface SettingsRowProps extends RowTexts {
  /** The control gets the whole width, below the texts. */
  stacked?: boolean;
  /** More words that a search finds it by. */
  keywords?: string;
  children?: ReactNode;
}

export function SettingsRow({ label, description, stacked, keywords, children }: SettingsRowProps) {
  if (!useIsFound(label, " ", description, " ", keywords)) return null;
  return (
    <div className={`settings-row ${stacked ? "is-stacked" : ""}`}>
      <div className="settings-text">
        <div className="settings-label">{label}</div>
        {description && <p>{description}</p>}
      </div>
      {children}
    </div>
  );
}

interface SettingsToggleRowProps extends RowTexts {
  checked: boolean;
  onChange(on: boolean): void;
  disabled?: boolean;
}

/** The row of a plain on/off setting. */
export function SettingsToggleRow({ label, description, ...control }: SettingsToggleRowProps) {
  const id = useId();
  return (
    <SettingsRow label={<span id={id}>{label}</span>} description={description}>
      <Switch aria-labelledby={id} {...control} />
    </SettingsRow>
  );
}

export interface SettingsChoiceRowProps<T extends string> extends RowTexts {
  label: string;
  value: T;
  options: readonly { value: T; label: string }[];
  onChange(value: T): void;
  disabled?: boolean;
}

/** The row of a setting with a few values. */
export function SettingsChoiceRow<T extends string>(props: SettingsChoiceRowProps<T>) {
  const { label, description, options, onChange, ...control } = props;
  const words = options.map((option) => option.label).join(" ");
  return (
    <SettingsRow label={label} description={description} keywords={words}>
      <Dropdown
        {...control}
        className="is-framed"
        label={label}
        align="right"
        groups={[{ options: [...options] }]}
        onChange={(value) => onChange(value as T)}
      />
    </SettingsRow>
  );
}
