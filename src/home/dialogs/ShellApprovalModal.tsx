import { useEffect, useRef, useState } from "react";
import {
  type ApprovalDecision,
  type ApprovalRequest,
  onCommandApproval,
} from "../../agents/permissions/gate.ts";
import { allowCommandInProject } from "../../agents/permissions/rules.ts";
import { Button } from "../../app/controls/Button.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { HighlightedCode } from "../../app/highlight/HighlightedCode.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { showError } from "../../app/notices/notices.ts";
import { Popup } from "../../app/popup/Popup.tsx";
import "./shellApprovalModal.css";

const DANGEROUS_COMMAND_PATTERN =
  /\b(rm\s+-[a-z]*f[a-z]*|sudo|chmod\s+-R|chown\s+-R|mkfs|dd\s+if=|git\s+push\s+.*--force|git\s+reset\s+--hard|drop\s+(table|database))\b|:\(\)\s*\{|curl\s+[^|]*\|\s*(sh|bash)|>\s*\/dev\//i;

/** Asks about the shell commands that neither a rule nor the run mode decides. Mounted once in the window. */
export function ShellApprovalModal() {
  const [request, setRequest] = useState<ApprovalRequest | null>(null);
  useEffect(() => onCommandApproval(setRequest), []);
  return request && <ApprovalDialog key={request.id} request={request} />;
}

function ApprovalDialog({ request }: { request: ApprovalRequest }) {
  const { command, reason, resolve } = request;
  const isDangerous = request.isRisky || DANGEROUS_COMMAND_PATTERN.test(command);
  const usualReason = isDangerous
    ? "This command may modify your system or data. Review it before running."
    : "Runs in your workspace with default approvals.";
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
      <div className="approval-command selectable">
        <HighlightedCode code={command} lang="bash" />
      </div>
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
  answer(decision: ApprovalDecision): void;
}

function AllowButton({ isExpected, suggestion, answer }: AllowButtonProps) {
  const [isOpen, setOpen] = useState(false);
  const [pattern, setPattern] = useState(suggestion);
  const split = useRef<HTMLSpanElement>(null);
  const allowAlways = async () => {
    try {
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
