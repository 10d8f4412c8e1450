/*
 * Shows the open folder, or an invitation to open one, above a short list of other recent folders.
 * The page follows the workspace root through `useStored`; choosing a folder goes to the
 * repository services, and a failure of the folder dialog is reported through `showError`.
 */
import { Button } from "../app/controls/Button.tsx";
import { Icon } from "../app/icons/Icon.tsx";
import { showError } from "../app/notices/notices.ts";
import { useStored } from "../app/useStored.ts";
import { getRecentRepos, openFolder, openRepository, rootDisplayName } from "../services/repos/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../services/workspace/index.ts";
import "./startPage.css";

const SHOWN = 6;

/** Where to work: the open folder, and those that were open before. */
export function StartPage() {
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  // The open folder is taken out before the list is cut to `SHOWN`. With seven recent folders, one
  // of them open, the other six all appear; cutting first could leave only five. The list is read
  // again at each render.
  const recent = getRecentRepos().filter(({ path }) => path !== root);
  return (
    <div className="start">
      <div className="start-card">
        <img src="/logo.png" alt="" width="48" height="48" />
        <h1>{root ? rootDisplayName(root) : "Open a folder to work in"}</h1>
        <p>{root || "Agents read, edit and run commands only in the folders that you open."}</p>
        <Button
          variant={root ? "secondary" : "primary"}
          icon="folder-open"
          onClick={() => openFolder().catch(showError)}
        >
          Open Folder…
        </Button>
        {recent.length > 0 && (
          <section aria-label="Recent folders">
            <h2>Recent</h2>
            {recent.slice(0, SHOWN).map(({ path, name }) => (
              <button key={path} type="button" className="start-row" onClick={() => openRepository(path)}>
                <Icon name="folder" size={15} />
                <span>{name}</span>
                <small>
                  <bdi>{path}</bdi>
                </small>
              </button>
            ))}
          </section>
        )}
      </div>
    </div>
  );
}
