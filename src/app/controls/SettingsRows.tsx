/** What pages of settings are built from: a heading, cards of rows, and a control at the end of each row. */
import { type ReactNode, useId } from "react";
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

export function SettingsSection({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section className="settings-section" aria-label={title}>
      {title && <h2>{title}</h2>}
      <div className="settings-card">{children}</div>
    </section>
  );
}

interface SettingsRowProps {
  label: ReactNode;
  description?: ReactNode;
  children: ReactNode;
}

export function SettingsRow({ label, description, children }: SettingsRowProps) {
  return (
    <div className="settings-row">
      <div>
        <div className="settings-label">{label}</div>
        {description && <p>{description}</p>}
      </div>
      {children}
    </div>
  );
}

interface SettingsToggleRowProps {
  label: string;
  description?: ReactNode;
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
