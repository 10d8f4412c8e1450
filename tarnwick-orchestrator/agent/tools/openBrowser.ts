import { z } from "zod";
import { LOOPBACK_HOSTS } from "../../settings.ts";
import { defineTool } from "../tool.ts";

export const openBrowserTool = defineTool({
  name: "open_browser",
  access: "run",
  description: "Opens a page in the user's browser pane, such as the development server you have started.",
  parameters: z.object({ url: z.url({ protocol: /^https?$/ }) }),
  async run({ url }, { permissions, ask }) {
    const { hostname, origin } = new URL(url);
    if (!LOOPBACK_HOSTS.has(hostname.replace(/^\[|\]$/g, ""))) {
      await permissions.check(
        `open ${origin}`,
        { title: "Open this page?", detail: url, risk: "modifies_remote" },
        ask,
      );
    }
    return "The page is open for the user. You don't see it yourself.";
  },
});
