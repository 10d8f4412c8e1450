import type { ReactNode } from "react";
import "./suite.css";

interface SuiteTabsProps<T extends string> {
  tabs: readonly (readonly [id: T, label: ReactNode])[];
  value: NoInfer<T>;
  onChange(id: NoInfer<T>): void;
  /** What is chosen between, for a screen reader. */
  label: string;
  /** They are the page's views, of which only the chosen one exists: a list of tabs for a screen reader. */
  areViews?: boolean;
}

/** Chooses one of a page's views, or what its list shows. */
export const SuiteTabs = <T extends string>({
  tabs,
  value,
  onChange,
  label,
  areViews,
}: SuiteTabsProps<T>) => (
  // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a name
  <div className="suite-tabs" role={areViews ? "tablist" : "group"} aria-label={label}>
    {tabs.map(([id, text]) => (
      <button
        key={id}
        type="button"
        {...(areViews ? { role: "tab", "aria-selected": id === value } : { "aria-pressed": id === value })}
        onClick={() => onChange(id)}
      >
        {text}
      </button>
    ))}
  </div>
);
