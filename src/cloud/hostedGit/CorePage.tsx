/*
 * Shows one screen of the hosted repositories at a time, chosen by `screen`. The screens don't
 * know each other: they get callbacks that set the place, and `back` leads to the list. The query
 * for the list is held here, above the screens, so that going back can reload it.
 */
import { lazy, Suspense, useState } from "react";
import { BackButton } from "../../app/suite/BackButton.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { listCoreRepos } from "../../services/hostedGit/client.ts";
import { CoreCodeSearch } from "./CoreCodeSearch.tsx";
import { CoreRepoList } from "./CoreRepoList.tsx";
import { CoreSshKeys } from "./CoreSshKeys.tsx";
import { corePlace } from "./places.ts";
import { CoreRepoPage } from "./repository/CoreRepoPage.tsx";
import "./core.css";

/**
 * `lazy` needs a module with a default export, so the named one is wrapped. The module is loaded
 * when the services screen is first drawn.
 */
const CloudServicesView = lazy(async () => ({
  default: (await import("../overview/index.ts")).CloudServicesView,
}));

/** The repositories that the control plane hosts. */
export function CorePage() {
  const [screen, setScreen] = usePlace(corePlace);
  const [showsArchived, setShowsArchived] = useState(false);
  const repositories = useCloudQuery(["core-repos", showsArchived], () => listCoreRepos(showsArchived));
  const back = () => {
    setScreen({ name: "repositories" });
    // Repositories may have changed while another screen was open. The list is shown without
    // waiting for the answer.
    void repositories.reload();
  };
  // Names no pull request, so the page gets a key like “r1 undefined”. With pull request 7 it
  // would be “r1 7”, and the changed key makes React build the page afresh, without state from the
  // previous one.
  const open = (id: string) => setScreen({ name: "repository", id });
  return (
    <div className="core suite-frame is-column">
      {(screen.name === "search" || screen.name === "keys") && (
        <BackButton to="All repositories" onClick={back} />
      )}
      {screen.name === "repositories" && (
        <CoreRepoList
          repositories={repositories}
          showsArchived={showsArchived}
          onShowArchived={setShowsArchived}
          onOpen={open}
          onSearch={() => setScreen({ name: "search" })}
          onCloudServices={() => setScreen({ name: "services" })}
          onSshKeys={() => setScreen({ name: "keys" })}
        />
      )}
      {screen.name === "services" && (
        <Suspense>
          <CloudServicesView onBack={back} />
        </Suspense>
      )}
      {screen.name === "search" && <CoreCodeSearch onOpen={open} />}
      {screen.name === "keys" && <CoreSshKeys />}
      {screen.name === "repository" && (
        <CoreRepoPage key={`${screen.id} ${screen.pull}`} id={screen.id} pull={screen.pull} onBack={back} />
      )}
    </div>
  );
}
