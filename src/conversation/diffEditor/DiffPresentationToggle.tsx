/*
 * Draws the buttons that choose how diffs are shown, in one group for each setting. A button
 * carries a partial set of preferences: pressing it merges that part into the shared store, and
 * comparing the same part with the current preferences tells whether the button is on. The
 * component keeps no state of its own, so it also follows changes made elsewhere through the
 * store.
 */
import { type DiffPrefs, setDiffPrefs, useDiffPrefs } from "./diffPrefs.ts";
import "./diffPresentationToggle.css";

interface Choice {
  label: string;
  title: string;
  prefs: Partial<DiffPrefs>;
}
/**
 * Each choice sets exactly one preference. The test for the pressed state relies on it: with a
 * scope present, a layout beside it would be ignored.
 */
const GROUPS: { name: string; choices: Choice[] }[] = [
  {
    name: "How much to show",
    choices: [
      {
        label: "Full file",
        title: "Show the whole file, with the changes marked in it",
        prefs: { scope: "full" },
      },
      { label: "Diff only", title: "Show only the changed parts", prefs: { scope: "changes" } },
    ],
  },
  {
    name: "Layout",
    choices: [
      { label: "Split", title: "Before and after, side by side", prefs: { layout: "split" } },
      {
        label: "Inline",
        title: "One column, additions and removals interleaved",
        prefs: { layout: "inline" },
      },
    ],
  },
];

/** Concerns every diff of the window. */
export function DiffPresentationToggle({ className = "" }: { className?: string }) {
  const current = useDiffPrefs();
  const isOn = (prefs: Partial<DiffPrefs>) =>
    prefs.scope ? prefs.scope === current.scope : prefs.layout === current.layout;
  return (
    <div className={`diff-toggle ${className}`}>
      {GROUPS.map(({ name, choices }) => (
        // biome-ignore lint/a11y/useSemanticElements: buttons, not fields of a form
        <div key={name} role="group" aria-label={name}>
          {choices.map(({ label, title, prefs }) => (
            <button
              key={label}
              type="button"
              className={isOn(prefs) ? "is-on" : ""}
              aria-pressed={isOn(prefs)}
              data-tip={title}
              onClick={() => setDiffPrefs(prefs)}
            >
              {label}
            </button>
          ))}
        </div>
      ))}
    </div>
  );
}
