/*
 * Shows a pending shell command and hands the user's decision back through the request's own
 * resolve function. The permission gate supplies the request to show, or null for none; nothing
 * here clears it after an answer. Skipping, allowing and always allowing send different decisions,
 * and the last may first store a pattern for the project. Whether the command looks dangerous
 * decides the note's look and which button has the focus at first.
 */
import { useEffect, useRef, useState } from "react";
import {
  type ApprovalDecision,
  type ApprovalRequest,
  onCommandApproval,
} from "../../agents/permissions/gate.ts";
import { allowCommandInProject } from "../../agents/permissions/rules.ts";
import { AgreedText } from "../../app/controls/AgreedText.tsx";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { HighlightedCode } from "../../app/highlight/HighlightedCode.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { showError } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import { DANGER_WARNING, looksDangerous } from "../../lib/commandRules.ts";
import "./shellApprovalModal.css";

/** Asks about the shell commands that neither a rule nor the run mode decides. Mounted once in the window. */
export function ShellApprovalModal() {
  const [request, setRequest] = useState<ApprovalRequest | null>(null);
  useEffect(() => onCommandApproval(setRequest), []);
  // The key remounts the dialog for each request, so an edited pattern or an open menu never
  // carries over to the next command.
  return request && <ApprovalDialog key={request.id} request={request} />;
}

function ApprovalDialog({ request }: { request: ApprovalRequest }) {
  const { command, reason, resolve } = request;
  // Either sign is enough: the request's own flag or the look of the command. The focus then
  // starts on Skip instead of Allow, so that pressing Enter at once doesn't run it.
  const isDangerous = request.isRisky || looksDangerous(command);
  // Shown only when the request brings no reason of its own; a given reason replaces even the
  // danger warning, though the warning style stays.
  const usualReason = isDangerous ? DANGER_WARNING : "Runs in your workspace with default approvals.";
  return (
    <Modal
      title="Run shell command?"
      role="alertdialog"
      width={520}
      onClose={() => resolve("skip")}
      footer={
        <>
          <Button data-autofocus={isDangerous || undefined} onClick={() => resolve("skip")}>
            Skip
          </Button>
          <AllowButton isExpected={!isDangerous} suggestion={request.suggestion} answer={resolve} />
        </>
      }
    >
      <AgreedText
        className="approval-command"
        text={command}
        draw={(shown) => <HighlightedCode code={shown} lang="bash" />}
      />
      <p className={`approval-note ${isDangerous ? "is-warn" : ""}`}>
        <span aria-hidden="true">{isDangerous ? "⚠️" : "✓"}</span>
        {reason || usualReason}
      </p>
    </Modal>
  );
}

interface AllowButtonProps {
  /** Has the focus at first. */
  isExpected: boolean;
  suggestion: string;
  /**
   * "run" comes from both Allow and "Allow this session"; "allow" comes only from "Always allow".
   */
  answer(decision: ApprovalDecision): void;
}

function AllowButton({ isExpected, suggestion, answer }: AllowButtonProps) {
  const [isOpen, setOpen] = useState(false);
  // Only the first suggestion is taken as the start value; later edits live here and are used by
  // "Always allow" alone.
  const [pattern, setPattern] = useState(suggestion);
  // Wraps both buttons, so the menu lines up with the end of the pair and not with the small
  // arrow.
  const split = useRef<HTMLSpanElement>(null);
  // The pattern is stored before the answer is given. If storing fails, the error is shown and the
  // request stays unanswered, so the user can correct the pattern or choose otherwise.
  const allowAlways = async () => {
    try {
      // With a blank pattern no rule is stored, yet "allow" is still answered for this command.
      if (pattern.trim()) await allowCommandInProject(pattern.trim());
      answer("allow");
    } catch (error) {
      showError(error);
    }
  };
  return (
    <span ref={split} className="approval-allow">
      <Button variant="primary" data-autofocus={isExpected || undefined} onClick={() => answer("run")}>
        Allow
      </Button>
      <Button
        variant="primary"
        aria-label="More allow options"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        ⌄
      </Button>
      {isOpen && (
        <Popup
          anchor={split}
          placement={{ align: "end" }}
          onClose={() => setOpen(false)}
          role="menu"
          aria-label="Allow"
          className="approval-menu"
        >
          <MenuItem label="Allow this session" onClick={() => answer("run")} />
          <MenuItem label="Always allow" onClick={() => void allowAlways()} />
          <MenuLine />
          <TextField
            label="Allowlist pattern"
            value={pattern}
            onChange={(event) => setPattern(event.target.value)}
          />
        </Popup>
      )}
    </span>
  );
}
