/*
 * Has the application show a page by emitting the call as an event. An address on this computer
 * goes straight through, while another one must pass the permission check first.
 */
import { z } from "zod";
import { LOOPBACK_HOSTS } from "../../settings.ts";
import { defineTool } from "../tool.ts";

export const openBrowserTool = defineTool({
  name: "open_browser",
  access: "run",
  hasOwnView: true,
  description: "Opens a page in the user's browser pane, such as the development server you have started.",
  parameters: z.object({ url: z.url({ protocol: /^https?$/ }) }),
  async run({ url }, { permissions, ask, emit }) {
    const { hostname, origin } = new URL(url);
    // URL keeps the brackets around an IPv6 host, so "[::1]" becomes "::1" before it is looked up.
    const isHere = LOOPBACK_HOSTS.has(hostname.replace(/^\[|\]$/g, ""));
    if (!isHere) {
      // The permission's key holds just the origin, while the detail shows the user the whole
      // address.
      await permissions.check(
        `open ${origin}`,
        { title: "Open this page?", detail: url, risk: "modifies_remote" },
        ask,
      );
    }
    // The application opens the page when it sees the call, so that is shown only once the user has agreed.
    const limit = isHere ? " It reaches only this computer until the user allows more." : "";
    const output = `The page is open for the user. You don't see it yourself.${limit}`;
    emit("tool_call", { tool: "open_browser", args: { url } });
    emit("tool_result", { tool: "open_browser", ok: true, output });
    return output;
  },
});
