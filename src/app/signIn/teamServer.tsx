/** Where the account is: on this computer, or on a team's server that the user names or a link proposes. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { readTeamAddress } from "../../lib/teamLink.ts";
import { isSignedIn } from "../../services/account.ts";
import { cpFetch } from "../../services/controlPlane/client.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { loadSettings, updateSettings } from "../../services/settings/appSettings.ts";
import { confirmAction, showToast } from "../notices/notices.ts";

/** Fails with a sentence for the user; otherwise the window is loaded anew. */
export async function connectToServer(text: string): Promise<void> {
  const address = readTeamAddress(text);
  if (!address)
    throw new Error("Enter an address that begins with https://, such as https://tarnwick.example.com.");
  if (!(await isTarnwick(address))) throw new Error(`There is no Tarnwick server at ${address}.`);
  await moveTo(address);
}

export const returnToThisComputer = (): Promise<void> => moveTo(null);

/** The user has let the former server see and steer the agents of this computer, not the next one. */
async function moveTo(address: string | null): Promise<void> {
  updateSettings({ remoteControl: false });
  await getDesktopBridge()?.useServer(address);
}

async function isTarnwick(address: string): Promise<boolean> {
  const reply = await cpFetch(`${address}/health`);
  const health = (await reply.json().catch(() => null)) as { ok?: unknown; pid?: unknown } | null;
  return reply.ok && health?.ok === true && typeof health.pid === "number";
}

/** Any web page can make a link that names a server: nothing changes before the user has seen where it leads. */
export async function askAboutServer(address: string): Promise<boolean> {
  const host = new URL(address).host;
  if (address === buildSettings.accountServer) {
    showToast({ text: `You already use ${host}.` });
    return false;
  }
  return confirmAction({
    title: `Use the server ${host}?`,
    message: (
      <>
        <p>
          A link asks for this. Go on only if <strong className="selectable">{address}</strong> is your team's
          server: it answers your agents, gets what they read and the code of the folders that you open, and
          hands out new versions of Tarnwick.
        </p>
        {loadSettings().remoteControl && <p>Remote Control is switched off until you allow it there.</p>}
        {isSignedIn() && (
          <p>You then sign in there. What you have here stays, and you can come back to it.</p>
        )}
      </>
    ),
    confirmLabel: "Use This Server",
    danger: true,
  });
}
