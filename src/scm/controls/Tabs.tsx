/*
 * Draws a row of tab buttons in the key order of `tabs`; which one is selected is kept by the
 * caller.
 */
import "./tabs.css";

interface TabsProps<T extends string> {
  /** Labels by id. */
  tabs: Record<T, string>;
  /**
   * NoInfer leaves it to `tabs` alone to fix T, so an id without a label is a type error.
   */
  selected: NoInfer<T>;
  onSelect(id: NoInfer<T>): void;
}

export const Tabs = <T extends string>({ tabs, selected, onSelect }: TabsProps<T>) => (
  <div className="tabs" role="tablist">
    {(Object.keys(tabs) as T[]).map((id) => (
      <button key={id} type="button" role="tab" aria-selected={id === selected} onClick={() => onSelect(id)}>
        {tabs[id]}
      </button>
    ))}
  </div>
);
