/*
 * Shows a repository's tags in a collapsible section, with buttons to create, delete and push
 * them. The rows come from `listTags` by way of `useRepositoryList`, and each change goes through
 * the repository's `run`. Deleting asks first and then runs, whereas creating hands the dialog a
 * `send` callback that does the work and reports failure by throwing.
 */
import { IconButton } from "../../app/controls/Button.tsx";
import { askTexts } from "../../app/notices/notices.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { pushTags } from "../../services/git/remotes.ts";
import { createTag, deleteTag, listTags } from "../../services/git/tags.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { StoredRow, StoredSection } from "./StoredSection.tsx";

export function TagsSection({ repository }: RepositoryProps) {
  const { busy, revision } = useRepositoryState(repository);
  const tags = useRepositoryList(repository, revision, listTags);
  const { root, run } = repository;
  // The `of` text contains the root, so that it differs between repositories.
  const create = () =>
    askTexts(
      "New tag",
      [
        { label: "Tag name (e.g. v1.0.0):" },
        { label: "Tag message (optional, blank = lightweight):", isOptional: true },
      ],
      {
        of: `new tag in ${root}`,
        // Missing answers become empty strings. A name alone, such as "v1.0.0", thus reaches
        // `createTag` with an empty message, which the label describes as a lightweight tag.
        async send([name = "", message = ""]) {
          const { ok, output } = await run(() => createTag(name, message, "", root), { files: [] });
          // A failed command comes back as a result with `ok` false. Without this throw, `send`
          // would resolve as though the tag had been created.
          if (!ok) throw new Error(failureNote(output).text);
        },
      },
    );
  const remove = async (name: string) => {
    if (await ask(`Delete tag "${name}"?`, "Delete")) await run(() => deleteTag(name, root), { files: [] });
  };
  // Pushing needs no confirmation. Like creating and deleting, it passes an empty `files` list,
  // since tags don't touch the working tree.
  return (
    <StoredSection
      icon="tag"
      title="Tags"
      hint="No tags."
      tools={
        <>
          <IconButton icon="plus" size={14} label="Create tag" disabled={busy} onClick={create} />
          <IconButton
            icon="arrow-up"
            size={14}
            label="Push all tags to origin"
            disabled={busy}
            onClick={() => run(() => pushTags(root), { files: [] })}
          />
        </>
      }
    >
      {tags.map(({ name, subject }) => (
        <StoredRow key={name} name={name} detail={subject} tip={subject}>
          <IconButton
            icon="trash"
            size={13}
            label="Delete tag"
            disabled={busy}
            onClick={() => remove(name)}
          />
        </StoredRow>
      ))}
    </StoredSection>
  );
}
