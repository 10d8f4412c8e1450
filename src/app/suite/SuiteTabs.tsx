import type { ReactNode } from "react";
import "./suite.css";

interface SuiteTabsProps<T extends string> {
  tabs: readonly (readonly [id: T, label: ReactNode])[];
  value: NoInfer<T>;
  onChange(id: NoInfer<T>): void;
  /** What is chosen between, for a screen reader. */
  label: string;
}

/** Chooses one of a page's views, or what its list shows. */
export const SuiteTabs = <T extends string>({ tabs, value, onChange, label }: SuiteTabsProps<T>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out in a row everywhere
  <div className="suite-tabs" role="group" aria-label={label}>
    {tabs.map(([id, text]) => (
      <button key={id} type="button" aria-pressed={id === value} onClick={() => onChange(id)}>
        {text}
      </button>
    ))}
  </div>
);
