/*
 * Draws one cloud run as a list item with its state, place, time and cost, and buttons for its log
 * and for stopping it. It keeps no state: the parent decides whether the log is open and handles
 * both buttons. The log component is mounted only while open.
 */
import { Button } from "../../app/controls/Button.tsx";
import { Tag } from "../../app/controls/Tag.tsx";
import type { CloudRunRecord } from "../../lib/cloudRuns/records.ts";
import { formatUsd } from "../../lib/format/money.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import { isListedActive, isRunFailed } from "../../services/cloudRuns/index.ts";
import { openInside } from "../../services/targets.ts";
import { CloudRunLog } from "./CloudRunLog.tsx";

interface CloudRunRowProps {
  run: CloudRunRecord;
  isLogOpen: boolean;
  onLog(): void;
  onStop(): void;
}

export function CloudRunRow({ run, isLogOpen, onLog, onStop }: CloudRunRowProps) {
  const { id, state, repo_url, branch, created_at, mine, cost_usd = 0, pr_url } = run;
  // Decides both the tone of the tag and whether Stop is offered. Stop also needs mine not to be
  // false, so a run without that field counts as one's own.
  const active = isListedActive(run);
  const place = repo_url?.replace(/^https?:\/\//, "").replace(/^www\./, "") || "No repository";
  const details = [place, branch, formatDateTime(created_at) || "—"];
  return (
    <li>
      <div className="suite-row">
        <span>
          <Tag tone={active ? "accent" : isRunFailed(run) ? "fail" : "ok"}>{state}</Tag>{" "}
          {details.filter(Boolean).join(" · ")} {mine === false && <Tag>teammate</Tag>}
        </span>
        <span className="services-cost">{formatUsd(cost_usd)}</span>
        {pr_url && (
          <a
            href={pr_url}
            target="_blank"
            rel="noreferrer"
            onClick={(event) => {
              // When openInside reports that it has taken the address, the browser must not open
              // it a second time; otherwise the link works as usual in a new tab.
              if (openInside(pr_url)) event.preventDefault();
            }}
          >
            PR
          </a>
        )}
        <Button aria-expanded={isLogOpen} onClick={onLog}>
          Logs
        </Button>
        {active && mine !== false && <Button onClick={onStop}>Stop</Button>}
      </div>
      {isLogOpen && <CloudRunLog id={id} />}
    </li>
  );
}
