import { askText } from "../../app/controls/askText.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { applyStash, dropStash, listStashes, popStash, stashPush } from "../../services/git/stashes.ts";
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
  const drop = async (ref: string) => {
    if (await ask(`Drop ${ref}?`, "Drop")) await run(() => dropStash(ref, root));
  };
  return (
    <StoredSection
      icon="layers"
      title="Stashes"
      hint="No stashes."
      tools={<IconButton icon="plus" size={14} label="Stash changes" disabled={busy} onClick={push} />}
    >
      {stashes.map(({ ref, branch, message }) => (
        <StoredRow key={ref} name={message || ref} tip={`${ref} (${branch})`}>
          <IconButton
            icon="copy"
            size={13}
            label="Apply (keep)"
            disabled={busy}
            onClick={() => run(() => applyStash(ref, root))}
          />
          <IconButton
            icon="arrow-up"
            size={13}
            label="Pop (apply + drop)"
            disabled={busy}
            onClick={() => run(() => popStash(ref, root))}
          />
          <IconButton icon="trash" size={13} label="Drop" disabled={busy} onClick={() => drop(ref)} />
        </StoredRow>
      ))}
    </StoredSection>
  );
}
