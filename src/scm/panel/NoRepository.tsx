/*
 * Fills the panel's place while there is no usable repository: it either shows what git complained
 * about, with a retry, or offers to initialize one. Both buttons follow the repository's busy
 * flag, and its note appears below either view.
 */
import { Button } from "../../app/controls/Button.tsx";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { gitInit } from "../../services/git/publish.ts";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";

export function NoRepository({ repository }: RepositoryProps) {
  // A problem takes precedence and hides the offer to initialize, so gitInit can't be started from
  // here while git reports trouble with the folder. The surrounds flag only adds a warning; the
  // button stays available.
  const { busy, note, problem, surrounds } = useRepositoryState(repository);
  return (
    <div className="scm-none">
      {problem ? (
        <>
          <p>git can’t work in this folder:</p>
          <pre className="selectable">{problem}</pre>
          <Button busy={busy} onClick={() => void repository.refresh()}>
            Try Again
          </Button>
        </>
      ) : (
        <>
          <p>This workspace isn’t a git repository yet.</p>
          {surrounds && (
            <p>
              It holds other repositories: open one of them to see its changes. A repository here would take
              their files for its own.
            </p>
          )}
          <Button
            variant="primary"
            busy={busy}
            onClick={() => void repository.run(() => gitInit(repository.root), { files: [] })}
          >
            Initialize Repository
          </Button>
          <p>
            Or use <b>Open Folder</b> to connect an existing git project.
          </p>
        </>
      )}
      <NoteLine note={note} onDismiss={() => repository.setNote(null)} />
    </div>
  );
}
