/*
 * Shows that a language server is still checking a text or doesn't answer, and lets the user
 * replace it. The state comes from outside as `check`; a click finds the server's place through
 * the widget's model, asks first if the server is still at work, notes the new check and then
 * replaces the server.
 */
import type { editor } from "monaco-editor";
import { Spinner } from "../../app/controls/Spinner.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { replaceServer } from "../../services/orchestrator/languageServers.ts";
import { type Check, noteCheck } from "../language/checkedTexts.ts";
import { languageName } from "../language/languageGaps.ts";
import { lspPlace } from "../language/places.ts";

const mayStartAnew = (name: string) =>
  confirmAction({
    title: `Start ${name} anew?`,
    message: "It is still at work, which takes a while in a large project. Started anew, it begins again.",
    confirmLabel: "Start Anew",
    cancelLabel: "Keep Waiting",
  });

interface CheckChipProps {
  check: Check | undefined;
  language: string;
  widget: editor.IStandaloneCodeEditor;
}

/** Why the number of errors isn't known now, with the way out for those who don't want to wait. */
export function CheckChip({ check, language, widget }: CheckChipProps) {
  // Any other state, undefined too, shows no chip.
  if (check !== "running" && check !== "stuck") return null;
  const isStuck = check === "stuck";
  const name = languageName(language);
  const startAnew = async () => {
    const model = widget.getModel();
    // The place needs a position, and the first one exists in every text, even an empty one.
    const place = model && lspPlace(model, { lineNumber: 1, column: 1 });
    // The order matters: without a place no question appears, and a server that is stuck is
    // replaced without asking.
    if (!place || !(isStuck || (await mayStartAnew(name)))) return;
    // Noted before the wait for the new server, not after it.
    noteCheck(model, "running");
    // With the answer this button goes.
    widget.focus();
    await replaceServer(language, place);
  };
  return (
    <button
      type="button"
      className="estatus-item"
      data-tip={isStuck ? `Start ${name} anew` : `${name} looks for errors`}
      onClick={() => void startAnew()}
    >
      {isStuck ? <Icon name="triangle-alert" size={12} /> : <Spinner size={11} />}
      {isStuck ? `${name} doesn’t answer` : "Checking…"}
    </button>
  );
}
