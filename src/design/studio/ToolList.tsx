/*
 * Draws tools as buttons under group headings, and builds such groups from a flat list of tools.
 * The list keeps no state: the chosen id comes in from the caller and a click hands an id back, so
 * it can serve any groups of this shape.
 */
import type { StudioTool } from "../../lib/design/records.ts";
import { STUDIO_TOOL_GROUPS } from "./tools.ts";
import "./toolList.css";

export interface ToolGroup {
  label: string;
  /**
   * Less than a whole tool is enough here; the summary, where there is one, becomes the button's
   * tip.
   */
  tools: readonly (Pick<StudioTool, "id" | "label"> & { summary?: string })[];
}

interface ToolListProps {
  /** What it is for, for a screen reader. */
  label: string;
  groups: readonly ToolGroup[];
  /**
   * When undefined, `aria-pressed` is left out and these are plain buttons. A string that matches
   * no tool makes them toggles of which none is pressed.
   */
  chosen?: string | undefined;
  onChoose(id: string): void;
}

/** All tools with what they do, in their groups. */
export const ToolList = ({ label, groups, chosen, onChoose }: ToolListProps) => (
  <nav className="tool-list" aria-label={label}>
    {groups.map((group) => (
      <section key={group.label}>
        <h3>{group.label}</h3>
        {group.tools.map(({ id, label: name, summary }) => (
          <button
            key={id}
            type="button"
            aria-pressed={chosen === undefined ? undefined : id === chosen}
            data-tip={summary}
            data-tip-side="right"
            onClick={() => onChoose(id)}
          >
            {name}
          </button>
        ))}
      </section>
    ))}
  </nav>
);

/** Without groups that have no tool. */
export const toolGroupsOf = (tools: readonly StudioTool[]): ToolGroup[] =>
  STUDIO_TOOL_GROUPS.map(([group, label]) => ({
    label,
    tools: tools.filter((tool) => tool.group === group),
  })).filter((group) => group.tools.length > 0);
