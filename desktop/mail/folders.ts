/** Finds the folders that the UI knows as "inbox", "archive" and "sent" on each server. */
import type { ImapFlow, ListResponse } from "imapflow";

export type Box = "inbox" | "archive" | "sent";

const FOLDERS = {
  sent: { flags: ["\\Sent"], names: ["sent", "sent items", "sent mail"], created: "Sent" },
  archive: { flags: ["\\Archive", "\\All"], names: ["archive", "archives", "all mail"], created: "Archive" },
};

/** Kept with the connection, so a folder renamed elsewhere is found again by the next one. */
const folderLists = new WeakMap<ImapFlow, Promise<ListResponse[]>>();

export function parseBox(box: unknown): Box {
  return box === "inbox" || box === "sent" ? box : "archive";
}

export async function boxPath(client: ImapFlow, box: Box): Promise<string | null> {
  if (box === "inbox") return "INBOX";
  const { flags, names } = FOLDERS[box];
  const folders = await listFolders(client);
  for (const flag of flags) {
    const flagged = folders.find(
      (folder) => folder.specialUse === flag && folder.specialUseSource === "extension",
    );
    if (flagged) return flagged.path;
  }
  const isNamed = (folder: ListResponse) => names.includes(folder.name.toLowerCase());
  return folders.find((folder) => isNamed(folder) && isAtTop(client, folder))?.path ?? null;
}

/** Further down, one of these names means a customer's mails, or those of a colleague who shares folders. */
function isAtTop({ namespace }: ImapFlow, { parentPath, delimiter }: ListResponse): boolean {
  const top = namespace?.prefix ?? "";
  return ["", "INBOX", top].some((place) => place === parentPath || place === parentPath + delimiter);
}

/** Creates the folder when the server has none. */
export async function ensureBox(client: ImapFlow, box: Exclude<Box, "inbox">): Promise<string> {
  const path = await boxPath(client, box);
  if (path) return path;
  const created = await client.mailboxCreate(FOLDERS[box].created);
  folderLists.delete(client);
  return (await boxPath(client, box)) ?? created.path;
}

/** Runs the action with the box selected, as it is now; requests that share the connection wait for each other. */
export async function withBox<T>(
  client: ImapFlow,
  box: Box,
  action: (path: string) => Promise<T>,
): Promise<T> {
  const path = await boxPath(client, box);
  if (!path) throw new Error(`This account has no ${box} folder.`);
  const lock = await client.getMailboxLock(path);
  try {
    // Of a folder that stayed selected, what others have changed is told only with the next answer of the server.
    await client.noop();
    return await action(path);
  } finally {
    lock.release();
  }
}

function listFolders(client: ImapFlow): Promise<ListResponse[]> {
  const known = folderLists.get(client);
  if (known) return known;
  const listed = client.list();
  folderLists.set(client, listed);
  listed.catch(() => folderLists.delete(client));
  return listed;
}
