/*
 * Lists the skills of one plugin with a checkbox for each, and installs or removes a single skill
 * when its box is turned. The box shows what installs.installed says, not the click itself, so it
 * changes once that record does. useAction runs the work and holds its state: while it is busy all
 * boxes are locked, and an error stands below the list.
 */
import { useAction } from "../../app/useAction.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { PluginRecord, PluginSkill } from "../catalog/types.ts";
import { canInstall } from "../install/folder.ts";
import { hasBundleSkill } from "../install/install.ts";
import { fetchBundleSkill, removeBundleSkill } from "../install/pluginSkills.ts";
import { DetailSection } from "./DetailSection.tsx";
import type { Installs } from "./useInstalls.ts";

/** The skills of a plugin, to take one by one. */
export function BundleSkills({ bundle, installs }: { bundle: PluginRecord; installs: Installs }) {
  const { root, installed } = installs;
  const { busy, error, run } = useAction();
  // The wanted state comes from the box and decides between fetching from the bundle and removing
  // by id.
  const turn = async (skill: PluginSkill, on: boolean) => {
    try {
      // Thrown inside the try so that it gets the same opening as other failures: "Couldn't add",
      // the skill's name and a colon, after which the small letter fits.
      if (!canInstall(root)) throw new Error("open a folder on this computer first");
      await (on ? fetchBundleSkill(bundle, skill, root) : removeBundleSkill(skill.id, root));
    } catch (reason) {
      throw new Error(`Couldn't ${on ? "add" : "remove"} ${skill.name}: ${messageOf(reason)}`);
    }
  };
  return (
    <DetailSection title="Skills" count={bundle.skills.length}>
      <p className="market-note">
        Written and published by {bundle.author}, not by us. Take the whole set or only the ones you want —
        each is a separate file in <code>.tarnwick/skills</code>.
      </p>
      <ul className="market-skills">
        {bundle.skills.map((skill) => (
          <li key={skill.path}>
            <label>
              <input
                type="checkbox"
                checked={hasBundleSkill(installed, skill.id)}
                disabled={busy}
                onChange={(event) => void run(() => turn(skill, event.target.checked))}
              />
              <span>
                {skill.name}
                {skill.modelInvocable === false && (
                  <span
                    className="market-badge"
                    data-tip="The publisher marked this skill as manual: the agent will not reach for it on its own, so ask for it by name."
                  >
                    Manual
                  </span>
                )}
                <small>{skill.description}</small>
              </span>
            </label>
          </li>
        ))}
      </ul>
      {error && (
        <p className="market-problem" role="alert">
          {error}
        </p>
      )}
    </DetailSection>
  );
}
