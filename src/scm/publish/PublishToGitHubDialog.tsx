/*
 * Creates a GitHub repository for the folder and pushes to it, in a dialog that survives a partial
 * success. When the repository was made but the push refused, the result is kept in made and the
 * next press only pushes. When the name belongs to a repository that exists already, the user is
 * asked whether to push into that one. The dialog closes once either way succeeds.
 */
import { type FormEvent, useId, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { connectRemote, type PublishResult, publishToGitHub } from "../../services/git/publish.ts";
import { pushCurrentBranch } from "../../services/git/remotes.ts";
import type { ExistingRepository } from "../../services/github/index.ts";
import { ask } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import "./publish.css";

interface PublishDialogProps extends RepositoryProps {
  name: string;
  onClose(): void;
}

/** A new repository on GitHub for this folder. */
export function PublishToGitHubDialog({ repository, name: proposed, onClose }: PublishDialogProps) {
  const { busy, note } = useRepositoryState(repository);
  const [name, setName] = useState(proposed);
  const [isPrivate, setPrivate] = useState(true);
  const form = useId();
  /** Made by an earlier try, whose push was refused. */
  const [made, setMade] = useState<PublishResult | null>(null);
  // Here isPrivate describes the existing repository, not the checkbox of the dialog. A refusal or
  // a failed push gives false, and the dialog stays open.
  const pushInto = async ({ nameWithOwner, httpsUrl, isPrivate }: ExistingRepository) => {
    const readers = isPrivate ? "is private" : "everybody can read it";
    const question = `Push this folder into ${nameWithOwner}? It exists already, and ${readers}.`;
    if (!(await ask(question, "Push", !isPrivate))) return false;
    const texts = { working: "Publishing to GitHub…", done: (output: string) => output, files: [] };
    return (await repository.run(() => connectRemote(httpsUrl, repository.root), texts)).ok;
  };
  const publish = async (event: FormEvent) => {
    event.preventDefault();
    // Filled inside the action and read after it: url by the done text, existing by the last line
    // of this function.
    let url = "";
    let existing: PublishResult["existing"];
    const { ok } = await repository.run(
      async () => {
        const { root } = repository;
        // The push result is spread last, so its outcome replaces that of the first try, while
        // name and URL remain. After a refused push of “ada/fresh”, a good second push gives ok
        // with the old URL.
        const result = made
          ? { ...made, ...(await pushCurrentBranch(root, "origin")) }
          : await publishToGitHub(name.trim(), { private: isPrivate }, root);
        // Kept whether or not the push went through, as a second creation under the same name must
        // not be tried. It also locks the name and the checkbox.
        if (result.nameWithOwner) setMade(result);
        url = result.url ?? "";
        existing = result.existing;
        return result;
      },
      { working: "Publishing to GitHub…", done: () => `Published: ${url}`, files: [] },
    );
    if (ok || (existing && (await pushInto(existing)))) onClose();
  };
  return (
    <Modal
      title="Publish to GitHub"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={form} variant="primary" busy={busy} disabled={!name.trim()}>
            Publish
          </Button>
        </>
      }
    >
      <form id={form} className="publish" onSubmit={publish}>
        <TextField
          aria-label="Repository name"
          placeholder="Repository name"
          value={name}
          disabled={made !== null}
          onChange={(event) => setName(event.target.value)}
        />
        <label className="publish-private">
          <input
            type="checkbox"
            checked={isPrivate}
            disabled={made !== null}
            onChange={(event) => setPrivate(event.target.checked)}
          />
          Private repository
        </label>
        <NoteLine note={note} />
      </form>
    </Modal>
  );
}
