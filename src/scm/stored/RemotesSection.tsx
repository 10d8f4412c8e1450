/*
 * Shows a repository's remotes in a collapsible section and lets the user add, rename or remove
 * them. The rows come from `listRemotes` by way of `useRepositoryList`, which also gets the
 * repository's `revision`. Each change first asks the user and then goes through the repository's
 * `run`; while `busy` is set, the buttons for changes are disabled.
 */
import { askText } from "../../app/controls/askText.ts";
import { IconButton } from "../../app/controls/Button.tsx";
import { askTexts } from "../../app/notices/notices.ts";
import { addRemote, listRemotes, removeRemote, renameRemote } from "../../services/git/remotes.ts";
import { withoutSignIn } from "../../services/git/remoteUrls.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { StoredRow, StoredSection } from "./StoredSection.tsx";

export function RemotesSection({ repository }: RepositoryProps) {
  const { busy, revision } = useRepositoryState(repository);
  const remotes = useRepositoryList(repository, revision, listRemotes);
  const { root, run } = repository;
  const add = async () => {
    // Without an answer, the empty array leaves both `name` and `url` undefined, so the check
    // below ends the method before anything runs. One blank text has the same effect.
    const [name, url] =
      (await askTexts("New remote", [{ label: "Remote name:", start: "origin" }, { label: "URL:" }])) ?? [];
    if (name && url) await run(() => addRemote(name, url, root), { files: [] });
  };
  const rename = async (name: string) => {
    // The question starts from the present name. An empty or unchanged answer runs nothing, so
    // "origin" is never renamed to "origin".
    const next = await askText(`Rename remote "${name}" to:`, name);
    if (next && next !== name) await run(() => renameRemote(name, next, root), { files: [] });
  };
  const remove = async (name: string) => {
    if (await ask(`Remove remote "${name}"?`, "Remove"))
      await run(() => removeRemote(name, root), { files: [] });
  };
  // A remote's name serves as its row's key, since Git keeps these names unique within a
  // repository. The URL passes through `withoutSignIn` for the detail and again for the tip: both
  // places need it.
  return (
    <StoredSection
      icon="cloud"
      title="Remotes"
      hint="No remotes."
      tools={<IconButton icon="plus" size={14} label="Add remote" disabled={busy} onClick={add} />}
    >
      {remotes.map(({ name, url }) => (
        <StoredRow key={name} name={name} detail={withoutSignIn(url)} tip={withoutSignIn(url)}>
          <IconButton
            icon="pencil"
            size={13}
            label="Rename remote"
            disabled={busy}
            onClick={() => rename(name)}
          />
          <IconButton
            icon="trash"
            size={13}
            label="Remove remote"
            disabled={busy}
            onClick={() => remove(name)}
          />
        </StoredRow>
      ))}
    </StoredSection>
  );
}
