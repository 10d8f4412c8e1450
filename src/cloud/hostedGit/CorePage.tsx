import { lazy, Suspense, useEffect, useState } from "react";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { useStored } from "../../app/useStored.ts";
import { BackButton } from "./BackButton.tsx";
import { CoreCodeSearch } from "./CoreCodeSearch.tsx";
import { CoreRepoList } from "./CoreRepoList.tsx";
import { CoreSshKeys } from "./CoreSshKeys.tsx";
import { listCoreRepos } from "./client.ts";
import { CoreRepoPage } from "./repository/CoreRepoPage.tsx";
import { shownPull } from "./shownPull.ts";
import "./core.css";

const CloudServicesView = lazy(async () => ({
  default: (await import("../overview/index.ts")).CloudServicesView,
}));

type Screen =
  | { name: "repositories" | "search" | "keys" | "services" }
  | { name: "repository"; id: string; pull?: number };

/** The repositories that the control plane hosts. */
export function CorePage() {
  const [screen, setScreen] = useState<Screen>({ name: "repositories" });
  const { address } = useStored(shownPull.subscribe, shownPull.get);
  useEffect(() => {
    if (!address) return;
    setScreen({ name: "repository", id: address.repositoryId, pull: address.number });
    shownPull.set({ address: null });
  }, [address]);
  const [showsArchived, setShowsArchived] = useState(false);
  const repositories = useCloudQuery(["core-repos", showsArchived], () => listCoreRepos(showsArchived));
  const back = () => {
    setScreen({ name: "repositories" });
    void repositories.reload();
  };
  const open = (id: string) => setScreen({ name: "repository", id });
  return (
    <div className="core">
      <div className="core-page">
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
    </div>
  );
}
