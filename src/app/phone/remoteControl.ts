/** Switches the link with the settings. */
import { isSignedIn } from "../../services/account.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { createRemoteLink, type RemoteAgents } from "./link.ts";

/**
 * Follows the settings until the returned function is called. Judged now and at each change of the
 * settings; there is nothing to control without the desktop shell.
 */
export function startRemoteControl(agents: RemoteAgents): () => void {
  const remote = getDesktopBridge()?.remote;
  if (!remote) return () => {};
  const link = createRemoteLink(agents);
  const keepAwake = (on: boolean) => void remote.keepAwake(on).catch(() => {});
  const judge = () => {
    const settings = loadSettings();
    const on = settings.remoteControl && settings.privacyMode !== "ghost" && isSignedIn();
    keepAwake(on && settings.keepAwake);
    if (on) link.start();
    else void link.stop();
  };
  judge();
  const stopFollowing = onSettingsChange(judge);
  return () => {
    stopFollowing();
    void link.stop();
    keepAwake(false);
  };
}
