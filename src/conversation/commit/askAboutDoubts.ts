import { type OwnFile, shownName } from "../../agents/undo/ownWork.ts";
import { chooseAction } from "../../app/notices/notices.ts";
import { shortList } from "../../lib/shortList.ts";

/** Asks once about all files in which others may have had a hand before the agent. Null: the user wants no commit. */
export function askAboutDoubts(files: readonly OwnFile[]): Promise<boolean | null> {
  const named = (wanted: OwnFile["doubt"]) => [
    ...new Set(files.filter(({ doubt }) => doubt === wanted).map(shownName)),
  ];
  const [begun, unclear] = [named("begun"), named("unclear")];
  const isOne = begun.length === 1;
  const sentences = [
    begun.length > 0 &&
      `${shortList(begun)} also ${isOne ? "holds" : "hold"} changes from before the agent: commit ${isOne ? "it" : "them"} whole?`,
    unclear.length > 0 &&
      `Also changed meanwhile, it can't be told by whom: ${shortList(unclear)}. Commit that too?`,
  ];
  return chooseAction<boolean>({
    title: "Not only the agent’s changes",
    message: sentences.filter(Boolean).join("\n\n"),
    choices: [
      { value: true, label: "Commit whole" },
      { value: false, label: "Leave out" },
    ],
  });
}
