/*
 * Lets the user pick a folder on the host by typing a path or by walking through a list of
 * folders. The dialog's content keeps the current place in its own state, lists it by running a
 * shell command through exec, and reports each change to chooseOnHost. That function waits for the
 * dialog and turns the last reported place into a folder address, or returns null if the user did
 * not confirm.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { folderAddress, pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { getHost, getHostRoot } from "../../services/orchestrator/baseUrl.ts";
import { exec } from "../../services/orchestrator/workspace.ts";
import { TextField } from "../controls/TextField.tsx";
import { Icon } from "../icons/Icon.tsx";
import { confirmAction } from "../notices/notices.ts";
import "./hostFolders.css";

/** Asks for a folder of the computer that the window works on. The system's own dialog shows this one's disk only. */
export async function chooseOnHost(): Promise<string | null> {
  const host = getHost();
  // confirmAction answers only yes or no, so the place travels through this variable: onChange
  // overwrites it while the dialog is open, and it is read after the await.
  let chosen = pathOnHost(getHostRoot());
  const isChosen = await confirmAction({
    title: `Choose a folder on ${host}`,
    message: (
      <HostFolders
        start={chosen}
        onChange={(folder) => {
          chosen = folder;
        }}
      />
    ),
    confirmLabel: "Choose",
  });
  // Slashes at the end are dropped, but the lookbehind demands a character before them:
  // "/srv/app//" becomes "/srv/app", while "/" stays as it is.
  return isChosen ? folderAddress(host, chosen.replace(/(?<=.)\/+$/, "")) : null;
}

async function foldersIn(place: string): Promise<string[]> {
  // With && a failed cd ends the command, so ls can't list some other folder instead. -p marks
  // folders with a slash at the end, and -A includes hidden names but leaves out "." and "..".
  const { code, stdout, stderr } = await exec(`cd ${quoteShellArg(place)} && ls -1Ap`, "", getHostRoot());
  if (code !== 0) throw new Error(stderr.trim() || `There is no folder ${place}.`);
  // "src/\nnotes.md\n" gives just "src": files have no slash, nor has the empty string after the
  // last line break.
  return stdout.split("\n").flatMap((name) => (name.endsWith("/") ? name.slice(0, -1) : []));
}

function HostFolders({ start, onChange }: { start: string; onChange(folder: string): void }) {
  const [place, setPlace] = useState(start);
  // The answer carries the place it belongs to, so that an error is shown only while that same
  // place is in the field.
  const [found, setFound] = useState<{ place: string; folders: string[]; error?: string }>();
  // The parent passes a new function at each drawing. As an effect event it can be called from the
  // effect without being a dependency, so only a change of place starts another listing.
  const tell = useEffectEvent(onChange);
  useEffect(() => {
    tell(place);
    // Each keystroke in the field starts a listing, and the answers may arrive out of order. The
    // cleanup marks the older one, so that a late answer can't replace a newer one.
    let isCurrent = true;
    foldersIn(place).then(
      (folders) => isCurrent && setFound({ place, folders }),
      (error: unknown) => isCurrent && setFound({ place, folders: [], error: messageOf(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [place]);
  // Slashes at the end go first, so that "etc" chosen in "/" gives "/etc" and not "//etc". Going
  // up from "/srv" leaves an empty string, for which "/" steps in.
  const go = (name: string) => setPlace(`${place.replace(/\/+$/, "")}/${name}`);
  return (
    <div className="host-folders">
      <TextField
        data-autofocus
        aria-label="Folder"
        value={place}
        error={found?.place === place ? found.error : undefined}
        onChange={({ target }) => setPlace(target.value)}
      />
      <div className="host-folder-list">
        {place !== "/" && (
          <button
            type="button"
            className="menu-row"
            onClick={() => setPlace(place.replace(/\/[^/]*\/*$/, "") || "/")}
          >
            <Icon name="arrow-up" size={14} /> Up
          </button>
        )}
        {found?.folders.map((name) => (
          <button key={name} type="button" className="menu-row" onClick={() => go(name)}>
            <Icon name="folder" size={14} /> {name}
          </button>
        ))}
      </div>
    </div>
  );
}
