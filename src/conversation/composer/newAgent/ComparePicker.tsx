/*
 * Lets the user tick further models to run the same prompt. The selection belongs to the caller;
 * only whether the menu is open is kept here. The composer's own model is taken out of both the
 * selection and the rows, and each click hands a complete new list to `onChange`.
 */
import { useRef, useState } from "react";
import { MenuCheckRow } from "../../../app/menu/MenuRows.tsx";
import { Popup } from "../../../app/popup/Popup.tsx";
import { useStored } from "../../../app/useStored.ts";
import { onModelsChange, visibleModelGroups } from "../../../services/models/index.ts";

/**
 * Besides the composer's own model, so at most three run side by side.
 */
const MAX_OTHERS = 2;

interface Props {
  /** The composer's own model. */
  current: string;
  /**
   * May still contain `current`. With `a` as the current model and `a` and `b` chosen, only `b`
   * counts and the button reads "Compare · 2"; the next click passes on a list without `a`.
   */
  chosen: string[];
  onChange(models: string[]): void;
}

/** Further models that get the same prompt, each in a checkout of its own. */
export function ComparePicker({ current, chosen, onChange }: Props) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const models = useStored(onModelsChange, visibleModelGroups).flatMap((group) => group.models);
  // The other model may have become the composer's own since.
  const others = chosen.filter((id) => id !== current);
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`composer-chip ${others.length > 0 ? "is-on" : ""}`}
        data-tip="Run this prompt on other models too, side by side, and keep the best"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {others.length > 0 ? `Compare · ${others.length + 1}` : "Compare"}
      </button>
      {open && (
        <Popup
          anchor={button}
          className="composer-compare"
          role="menu"
          aria-label="Compare with"
          onClose={() => setOpen(false)}
        >
          {models
            .filter(({ id }) => id !== current)
            .map(({ id, label }) => {
              // At the limit the unticked rows are disabled, while ticked ones stay usable so that
              // the user can swap.
              const checked = others.includes(id);
              return (
                <MenuCheckRow
                  key={id}
                  label={label}
                  checked={checked}
                  disabled={!checked && others.length >= MAX_OTHERS}
                  onClick={() => onChange(checked ? others.filter((other) => other !== id) : [...others, id])}
                />
              );
            })}
        </Popup>
      )}
    </>
  );
}
