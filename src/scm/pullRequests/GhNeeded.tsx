import { useEffect, useState } from "react";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { isGhCliSignedIn } from "../../services/github/index.ts";

/** Without the user's `gh` login every list is empty, which looks like a repository without pull requests. */
export function GhNeeded() {
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    let left = false;
    void isGhCliSignedIn().then((signedIn) => !left && setMissing(!signedIn));
    return () => {
      left = true;
    };
  }, []);
  if (!isMissing) return null;
  const text =
    "Pull requests and issues are read with the GitHub command-line tool “gh”, which is not signed in.";
  const advice =
    "Install it from https://cli.github.com, run “gh auth login” in a terminal, and open this view again.";
  return <NoteLine note={{ kind: "error", text, advice }} />;
}
