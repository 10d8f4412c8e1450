/*
 * Sends an instruction in words to a chosen designer and has the answer take the place of the open
 * board. Nothing is sent while an edit is being saved or still waits for it, as the designer works
 * from the stored board. The session's `replace` supplies the version to build on, and the result
 * is told in the notices.
 */
import { useState } from "react";
import { Button } from "../../../../app/controls/Button.tsx";
import { Dropdown } from "../../../../app/controls/Dropdown.tsx";
import { toOptions } from "../../../../app/controls/options.ts";
import { TextField } from "../../../../app/controls/TextField.tsx";
import { useAction } from "../../../../app/useAction.ts";
import { useDraft } from "../../../../app/useDraft.ts";
import { askBoardDesigner } from "../../client.ts";
import { useDesignAgents } from "../../useDesignAgents.ts";
import { useBoardSession } from "../SessionContext.ts";
import { boardFormat } from "../session/boardFormat.ts";

/** Has the open board changed by words. */
export function AskDesigner() {
  const { id, saving, notices, report, replace, tell } = useBoardSession();
  const agents = useDesignAgents();
  // The key holds the board's id, so each board keeps its own unfinished question.
  const [text, setText] = useDraft(`question to the designer of ${id}`, "");
  const [role, setRole] = useState("designer");
  const { busy, run } = useAction();
  const instruction = text.trim();

  const ask = async () => {
    const { save } = saving.get();
    // A save under way drops the request without a word, whereas an edit that isn't being saved
    // yet gets an explanation below.
    if (!instruction || save === "saving") return;
    if (save === "dirty") {
      notices.set({ error: "Wait a moment for your last change to save, then ask again." });
      return;
    }
    notices.set({ error: "" });
    // Read before `replace` runs, because the comparison below needs the board from before the
    // answer.
    const before = saving.stored();
    try {
      const { summary, ...board } = await replace((base_version) =>
        askBoardDesigner(id, { instruction, role, base_version }),
      );
      // A designer may answer without changing anything; the hint about going back is added only
      // if the two boards differ.
      tell(boardFormat.diff(before, board) ? `${summary} Use History to go back.` : summary);
      // Cleared only on success, so that after a failure the same words can be sent again.
      setText("");
    } catch (error) {
      report(error);
    }
  };
  return (
    <form
      className="board-ask"
      onSubmit={(event) => {
        event.preventDefault();
        void run(ask);
      }}
    >
      <TextField
        icon="sparkles"
        aria-label="Ask a designer"
        placeholder="Ask a designer — e.g. make the headline bigger and add a call to action"
        maxLength={4000}
        spellCheck
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <Dropdown
        label="Designer"
        value={role}
        groups={toOptions(agents.map(({ id: agent, name }) => [agent, name]))}
        onChange={setRole}
      />
      <Button type="submit" busy={busy} disabled={!instruction}>
        {busy ? "Designing…" : "Ask"}
      </Button>
    </form>
  );
}
