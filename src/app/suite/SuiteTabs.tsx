import { type ReactNode, useRef } from "react";
import { useArrival } from "../useArrival.ts";
import "./suite.css";

interface SuiteTabsProps<T extends string> {
  tabs: readonly (readonly [id: T, label: ReactNode])[];
  value: NoInfer<T>;
  onChange(id: NoInfer<T>): void;
  /** What is chosen between, for a screen reader. */
  label: string;
  /** The tabs are the page's views, of which only the chosen one exists: a screen reader hears a list of tabs. */
  areViews?: boolean;
}

/** Chooses one of a page's views, or what its list shows. */
export function SuiteTabs<T extends string>({ tabs, value, onChange, label, areViews }: SuiteTabsProps<T>) {
  const chosen = useRef<HTMLButtonElement>(null);
  useArrival(chosen, value);
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a name
    <div className="suite-tabs" role={areViews ? "tablist" : "group"} aria-label={label}>
      {tabs.map(([id, text]) => (
        <button
          key={id}
          ref={id === value ? chosen : undefined}
          type="button"
          {...(areViews ? { role: "tab", "aria-selected": id === value } : { "aria-pressed": id === value })}
          onClick={() => onChange(id)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
