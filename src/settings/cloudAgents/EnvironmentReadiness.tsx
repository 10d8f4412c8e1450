/*
 * Tells whether an environment is prepared, and starts the work that prepares it. The builds come
 * from a query of their own, while the readiness text comes from the environment record, so a
 * change in the newest build calls onChanged to bring the two together. Checking the spec and
 * reading the activity are done on request, and their answers stay in local state until they are
 * asked for again. All requests started by the buttons share one attempt, so while one runs the
 * others are disabled.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import type {
  EnvironmentAuditEntry,
  EnvironmentBuild,
  ValidationFinding,
} from "../../lib/cloudRuns/environments.ts";
import type { CloudEnvironment } from "../../lib/cloudRuns/records.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import {
  listEnvironmentBuilds,
  readEnvironmentAudit,
  startEnvironmentBuild,
  validateEnvironment,
} from "../../services/controlPlane/environments.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { EditorSection } from "./EditorSection.tsx";
import { type EnvironmentSectionProps, useAttempt, useReportedQuery } from "./sections.ts";

/**
 * Bounds the rows drawn, not the builds that are fetched.
 */
const SHOWN_BUILDS = 5;

/** Whether runs find everything installed, and what stands in the way. */
export function EnvironmentReadiness({
  env,
  onChanged,
  onError,
}: EnvironmentSectionProps & { env: CloudEnvironment }) {
  const { id, spec } = env;
  const { data: builds = [], reload } = useReportedQuery(
    onError,
    ["environment-builds", id, env.version],
    (signal) => listEnvironmentBuilds(id, signal),
    {
      keepsAnswer: true,
    },
  );
  const { running, attempt } = useAttempt<"check" | "build" | "activity">(onError);
  const [findings, setFindings] = useState<ValidationFinding[] | null>(null);
  const [activity, setActivity] = useState<EnvironmentAuditEntry[] | null>(null);
  // Takes the first build as the newest, so this relies on the order in which the service lists
  // them.
  const [newest] = builds;
  // A plain string compares by value: a reload that brings equal builds in new objects does not
  // set off the effect below, but "b1 building" turning into "b1 succeeded" does. It stays
  // undefined while there are no builds.
  const progress = newest && `${newest.id} ${newest.state}`;
  // Held in a ref because the parent may pass a new function on each render, which as a dependency
  // would run the effect every time.
  const reloadEnvironment = useLatest(onChanged);
  useEffect(() => {
    // The environment's own record says whether it is prepared.
    if (progress) void reloadEnvironment.current();
  }, [progress, reloadEnvironment]);

  // The reload after the start brings the new build into the list. That changes the progress
  // string, which in turn refreshes the environment.
  const build = (kind: EnvironmentBuild["kind"]) =>
    attempt("build", async () => {
      await startEnvironmentBuild(id, kind);
      await reload();
    });
  // Opens the list at once and keeps entries that are already there while newer ones are read.
  const showActivity = () => {
    setActivity((shown) => shown ?? []);
    return attempt("activity", async () => setActivity(await readEnvironmentAudit(id)));
  };
  return (
    <EditorSection title="Readiness">
      <p>{describeReadiness(env)}</p>
      <div className="cloud-actions">
        <Button
          disabled={running !== null}
          onClick={() =>
            void attempt("check", async () => setFindings((await validateEnvironment(id)).findings))
          }
        >
          {running === "check" ? "Checking…" : "Check spec"}
        </Button>
        <Button disabled={running !== null} onClick={() => void build("image")}>
          {running === "build" ? "Starting…" : "Prepare environment"}
        </Button>
        {(spec.setup_commands?.length ?? 0) > 0 && (
          <Button
            disabled={running !== null}
            data-tip="Rerun setup in the background and save the workspace runs restore. A failed build keeps the previous one."
            onClick={() => void build("snapshot")}
          >
            Rebuild warm workspace
          </Button>
        )}
        <Button disabled={running !== null} onClick={() => void showActivity()}>
          Activity
        </Button>
      </div>
      {findings && <Findings findings={findings} />}
      {builds.length > 0 && (
        <ul className="cloud-lines" aria-label="Builds">
          {builds.slice(0, SHOWN_BUILDS).map((one) => (
            <li key={one.id}>
              <span>{describeBuild(one)}</span>
              {one.logs_url && (
                <Button variant="quiet" onClick={() => void openExternalUrl(one.logs_url ?? "")}>
                  Logs
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {activity && (
        <ul className="cloud-lines" aria-label="Activity">
          {activity.length === 0 && <li>No activity recorded yet.</li>}
          {activity.map(({ action, actor, at }) => (
            <li key={`${at} ${action}`}>
              <span>{action}</span>
              <span className="cloud-muted">
                {actor || "system"} · {at}
              </span>
            </li>
          ))}
        </ul>
      )}
    </EditorSection>
  );
}

function Findings({ findings }: { findings: readonly ValidationFinding[] }) {
  // An empty answer is a good result and is said aloud. Before the first check findings is null
  // and this component is not rendered at all.
  if (findings.length === 0) return <p className="cloud-finding is-info">Nothing to fix.</p>;
  return findings.map(({ level, field, message }) => (
    <p key={`${field} ${message}`} className={`cloud-finding is-${level}`}>
      <strong>{field}</strong> {message}
    </p>
  ));
}

/**
 * Joins up to two statements: the state of the image, then the warm build if one was saved. With
 * state "succeeded", version 4 and a rebuild every 24 hours, the text starts with "Prepared image
 * ready (v4)." and ends with "refreshed every 24h."
 */
function describeReadiness({ build_state, built_version, snapshot_at, spec }: CloudEnvironment): string {
  const known: Record<string, string> = {
    succeeded: `Prepared image ready (v${built_version ?? "?"}). Runs start from it instead of installing everything again.`,
    building: "Preparing this environment now.",
    failed: "The last preparation failed. Runs still work, they just do their own setup each time.",
  };
  // A missing state and one that has no text here both read as not prepared.
  const text = known[build_state ?? ""] ?? "Not prepared yet. Runs will do their own setup, which is slower.";
  if (!snapshot_at) return text;
  // No interval, or one of 0, leaves the addition out.
  const refreshed = spec.rebuild_every_hours ? `, refreshed every ${spec.rebuild_every_hours}h` : "";
  return `${text} Warm build saved ${formatDateTime(snapshot_at)}${refreshed}.`;
}

/**
 * Puts a build on one line. Version 3, kind "snapshot", state "failed", commit "a1b2c3d4e5" and
 * error "timeout" give "v3 warm build · failed · a1b2c3d", then the finishing time, then " —
 * timeout".
 */
function describeBuild(build: EnvironmentBuild): string {
  const { kind, state, environment_version, commit_sha, finished_at, error } = build;
  const parts = [
    `v${environment_version} ${kind === "snapshot" ? "warm build" : "image"}`,
    state,
    commit_sha?.slice(0, 7),
    formatDateTime(finished_at),
  ];
  // Empty parts, such as the commit of a build without one, are dropped before joining, so no
  // separator stands alone.
  return parts.filter(Boolean).join(" · ") + (error ? ` — ${error}` : "");
}
