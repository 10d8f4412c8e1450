/*
 * Finds out what keeps a file from being checked as its project is, and shows it as a button that
 * helps to mend it. The hook asks for the gap on entering a file, on news about trust or servers,
 * and on a timer; the status bar passes the answer on to the chip. A press then leads to one of
 * four ways: a hint to install, a hint from howToMend, the question about trust, or a confirmed
 * restart of the server.
 */
import { useEffect, useState } from "react";
import { letTrust } from "../../app/folderTrust/askForTrust.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { confirmAction, showToast } from "../../app/notices/notices.ts";
import {
  findLanguageGap,
  type LanguageGap,
  onServerHealthNews,
  replaceServer,
} from "../../services/orchestrator/languageServers.ts";
import { onTrustedRootsChanged } from "../../services/workspace/folderTrust.ts";
import { howToMend, languageName } from "../language/languageGaps.ts";

/**
 * A change that neither of the two listeners reports is still noticed at the next look, about five
 * seconds later at most.
 */
const LOOK_AGAIN_MS = 5000;
const OTHER_COMPILER = "Checked by a newer TypeScript until the project’s own may run";
const HOW_TO_INSTALL = "Install the project’s packages, so that its own TypeScript checks it.";

export function useLanguageGap(language: string, path: string, root: string): LanguageGap | null {
  const [found, setFound] = useState<{ language: string; gap: LanguageGap | null } | null>(null);
  useEffect(() => {
    // An answer may arrive after the file has changed or the bar has gone. It is dropped then, so
    // that a slow look for the last file can't overwrite the gap of this one.
    let isOver = false;
    const look = () =>
      void findLanguageGap(language, { path, root }).then((gap) => !isOver && setFound({ language, gap }));
    look();
    const timer = setInterval(look, LOOK_AGAIN_MS);
    const stops = [onTrustedRootsChanged(look), onServerHealthNews(look)];
    return () => {
      isOver = true;
      clearInterval(timer);
      for (const stop of stops) stop();
    };
  }, [language, path, root]);
  // For a moment after a change of tab it is still that of the other file.
  return found?.language === language ? found.gap : null;
}

interface LanguageGapChipProps {
  gap: LanguageGap | null;
  language: string;
  path: string;
  root: string;
  /** Gives the keys to the text. */
  enterText(): void;
}

/** What is missing for the file to be checked as its project is, with the way to mend it. */
export function LanguageGapChip({ gap, language, path, root, enterText }: LanguageGapChipProps) {
  if (!gap) return null;
  const name = gap.version ? `TypeScript ${gap.version}` : languageName(language);
  // The version has three cases: undefined means that nothing checks the file, an empty one that
  // the packages are to be installed, and any other, say 5.1, gives the name TypeScript 5.1. The
  // first two are named by the language.
  const isToInstall = gap.version === "";
  const missing = `${gap.missing} ${gap.hasFailed ? "has stopped" : "is missing"}`;
  const lack = gap.isUntrusted ? "not trusted" : isToInstall ? "not installed" : missing;
  const mend = async () => {
    if (isToInstall) return showToast(HOW_TO_INSTALL);
    // Here the button can only tell what to do, so it leaves the keys where they are.
    if (!gap.isUntrusted && !gap.hasFailed) return showToast(howToMend(gap, name));
    // After a yes this button has gone.
    enterText();
    if (gap.isUntrusted) return void (await letTrust(root));
    const title = `Start ${gap.missing} again?`;
    // The server is replaced only after a yes; a no leaves the chip as it was.
    const isMended = await confirmAction({
      title,
      message: howToMend(gap, name),
      confirmLabel: "Start Again",
    });
    if (isMended) await replaceServer(language, { path, root });
  };
  return (
    <button
      type="button"
      className="estatus-item"
      data-tip={gap.version === undefined ? "Nothing checks this file" : OTHER_COMPILER}
      onClick={() => void mend()}
    >
      <Icon name="triangle-alert" size={12} /> {name}: {lack}
    </button>
  );
}
