/*
 * Checks how stored settings become a turn's wishes and spending limit: each expectation reads the
 * settings that the updates before it left, so their order counts.
 */
import { expect, test } from "vitest";
import { updateSettings } from "../../services/settings/appSettings.ts";
import { turnOptions } from "./requests.ts";

test("the user's settings go along with each turn", () => {
  expect(turnOptions({}, "auto").wishes).toEqual({});
  updateSettings({
    userRules: " Use tabs.\n",
    exploreSubagentModel: "varo-fast",
    browserAutomation: "off",
    webFetchTool: false,
    autoAcceptWebSearch: true,
    hierarchicalIgnore: true,
    agentSpendWarningEnabled: false,
  });
  // Arrays must match whole, so `web_search` may not appear; the switched-off warning gives 0.
  expect(turnOptions({}, "auto")).toMatchObject({
    spend_chunk_usd: 0,
    wishes: {
      rules: "Use tabs.",
      explore_model: { model_class: "ostrel-vesko-1.0" },
      without_tools: ["open_browser", "web_fetch"],
      search_freely: true,
      ignore_from_parents: true,
    },
  });
  // An explorer that `findModel` doesn't know is left out.
  updateSettings({ exploreSubagentModel: "a model that is gone", includeThirdParty: false });
  expect(turnOptions({}, "auto").wishes?.without_guidance).toContain("~/.cursor");
  expect(turnOptions({}, "auto").wishes).not.toHaveProperty("explore_model");
});
