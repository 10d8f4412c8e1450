/*
 * Shows a repository's stashes in a collapsible section, with buttons to create, apply, pop or
 * drop them. All four actions go through the repository's `run`, and their buttons are disabled
 * while `busy` is set. Dropping alone asks first, because it discards the stashed changes without
 * putting them into the working tree. It also passes an empty `files` list, as it leaves the
 * working tree alone, which the other three don't.
 */
import { askText } from "../../app/controls/askText.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import {
  applyStash,
  dropStash,
  listStashes,
  popStash,
  type StashEntry,
  stashPush,
} from "../../services/git/stashes.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { StoredRow, StoredSection } from "./StoredSection.tsx";

export function StashesSection({ repository }: RepositoryProps) {
  const { busy, revision } = useRepositoryState(repository);
  const stashes = useRepositoryList(repository, revision, listStashes);
  const { root, run } = repository;
  const push = async () => {
    const message = await askText("Stash message (optional):");
    await run(() => stashPush(message ?? undefined, true, root));
  };
  // Drops by `id` and uses `ref` for display only: Git renumbers the refs when a stash goes, so
  // stash@{1} can become stash@{0}. The question quotes the message, or gives the ref when the
  // message is empty.
  const drop = async ({ id, ref, message }: StashEntry) => {
    if (await ask(`Drop ${message ? `“${message}”` : ref}?`, "Drop"))
      await run(() => dropStash(id, root), { files: [] });
  };
  return (
    <StoredSection
      icon="layers"
      title="Stashes"
      hint="No stashes."
      tools={<IconButton icon="plus" size={14} label="Stash changes" disabled={busy} onClick={push} />}
    >
      {stashes.map((stash) => (
        <StoredRow key={stash.id} name={stash.message || stash.ref} tip={`${stash.ref} (${stash.branch})`}>
          <IconButton
            icon="copy"
            size={13}
            label="Apply (keep)"
            disabled={busy}
            onClick={() => run(() => applyStash(stash.id, root))}
          />
          <IconButton
            icon="arrow-up"
            size={13}
            label="Pop (apply + drop)"
            disabled={busy}
            onClick={() => run(() => popStash(stash.id, root))}
          />
          <IconButton icon="trash" size={13} label="Drop" disabled={busy} onClick={() => drop(stash)} />
        </StoredRow>
      ))}
    </StoredSection>
  );
}
