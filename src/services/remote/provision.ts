/** Brings the service to a host, starts it there, and opens the tunnel through which the window reaches it. */
import { buildSettings } from "../../lib/buildSettings.ts";
import type { CommandResult, HostLink, HostPort, OwnPackage } from "../../lib/orchestratorApi.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { wait } from "../../lib/wait.ts";
import { NOTICE_CUT_LINE, type SshTarget, sshBatchArgs } from "../ssh.ts";
import { type PtySession, spawnPty } from "../terminals.ts";
import { withAdvice } from "./advice.ts";
import { askThisComputer, outputOf, runSshCommand } from "./thisComputer.ts";

export interface RemoteSshProgress {
  phase: "connecting" | "detecting" | "installing" | "launching" | "tunneling" | "ready" | "error";
  message: string;
}
export type ReportProgress = (progress: RemoteSshProgress) => void;

/** The service as it runs on the host. */
export interface HostServer {
  pid: number;
  port: number;
  /** An earlier one while agents are at work there. */
  version: string;
  platform: string;
  /** The socket by which it asks for its models. */
  models: string;
}

export interface Tunnel {
  target: SshTarget;
  server: HostServer;
  localPort: number;
  session: PtySession;
  /** Fulfilled when it breaks. */
  ended: Promise<void>;
  /** Where this computer's ends of the tunnel lie. */
  link: string;
}

interface ServicePackage {
  /** That asks for the service. */
  computer: string;
  version: string;
  sha256: string;
  /** None for this computer's own. */
  url?: string;
}

/** A step that failed: what the dialog shows beside its bar, and the reason. */
class StepError extends Error {
  readonly report: string;

  constructor(report: string, message = report) {
    super(message);
    this.report = report;
  }
}

const TUNNEL_MS = 15_000;
const FIRST_LOCAL_PORT = 48_000;
/** In any login shell, which need not be a POSIX one. */
const script = (text: string) => `sh -c ${quoteShellArg(text)}`;

/** Null for computers that there is no build for. */
export function remotePlatformTag(text: string): string | null {
  const [system = "", machine = ""] = text.trim().toLowerCase().split(/\s+/);
  const os = ["linux", "darwin"].find((name) => system.includes(name));
  const arch = /aarch64|arm64/.test(machine) ? "arm64" : /x86_64|amd64/.test(machine) ? "x64" : null;
  return os && arch ? `${os}-${arch}` : null;
}

/** The same host always gets the same ports, where they are free. */
export function tunnelPortsFor({ label }: Pick<SshTarget, "label">): { local: number; remote: number } {
  let hash = 0;
  for (let at = 0; at < label.length; at++) hash = (hash * 31 + label.charCodeAt(at)) & 0xffff;
  const local = FIRST_LOCAL_PORT + (hash % 1000);
  return { local, remote: local + 1 };
}

/** The process that answers there; null when none did in the time. */
export async function waitForHealthy(base: string, ms: number, isOver = () => false): Promise<number | null> {
  for (const deadline = Date.now() + ms; Date.now() < deadline && !isOver(); await wait(200)) {
    const reply = await fetch(`${base}/health`, { signal: AbortSignal.timeout(2000) }).catch(() => null);
    if (reply?.ok) return ((await reply.json()) as { pid: number }).pid;
  }
  return null;
}

/** A server from before, where it still runs, is back without all that brings one there. */
export async function openTunnel(
  target: SshTarget,
  report: ReportProgress,
  former?: HostServer,
): Promise<Tunnel> {
  try {
    report({ phase: "connecting", message: `Connecting to ${target.label}…` });
    const lookForFormer = former ? `; kill -0 ${former.pid} 2>/dev/null && echo __tw_runs__` : "";
    const greeting = await runSshCommand(target, script(`echo __tw_ok__${lookForFormer}`));
    if (!greeting.includes("__tw_ok__")) {
      const reason = withAdvice(greeting, target);
      throw new StepError(reason || "Unreachable", reason || "Could not reach host");
    }
    if (former && greeting.includes("__tw_runs__") && (await isOfThisVersion(former))) {
      const tunnel = await connect(target, former).catch(() => null);
      if (tunnel) return tunnel;
    }
    report({ phase: "detecting", message: "Detecting remote platform…" });
    const system = await runSshCommand(target, script("uname -sm"));
    const platform = remotePlatformTag(system);
    if (!platform) throw new StepError(`Unsupported remote platform: ${system}`);
    report({ phase: "installing", message: "Installing remote server…" });
    const { folder, computer } = await install(target, platform);
    report({ phase: "launching", message: "Starting remote server…" });
    const server = { ...(await launch(target, folder, computer)), platform };
    report({ phase: "tunneling", message: "Opening secure tunnel…" });
    return await connect(target, server);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    report({ phase: "error", message: error instanceof StepError ? error.report : message });
    throw error;
  }
}

/**
 * This computer's own, which fits the window, and which nobody else has made. The control plane's only for hosts of
 * another kind.
 */
async function findPackage(platform: string): Promise<ServicePackage> {
  const { sha256, computer } = await askThisComputer<OwnPackage>("/v1/remote/package", { platform });
  if (sha256) return { computer, version: `${buildSettings.version}-${sha256.slice(0, 12)}`, sha256 };
  const downloads = `${buildSettings.downloadsBase}/orchestrator/tarnwick-orchestratord-${platform}`;
  const reply = await fetch(`${downloads}.json`);
  if (!reply.ok) {
    const { detail } = (await reply.json().catch(() => ({}))) as { detail?: string };
    throw new StepError(detail || `There is no build of the remote server for ${platform}.`);
  }
  return { ...((await reply.json()) as ServicePackage), computer, url: `${downloads}.tgz` };
}

/** Not after an update of this computer. Whoever can't tell can't bring another one there either. */
const isOfThisVersion = (former: HostServer): Promise<boolean> =>
  findPackage(former.platform).then(
    ({ version }) => version === former.version,
    () => true,
  );

interface Installed {
  /** Of the service on the host, for its shell to expand. */
  folder: string;
  computer: string;
}

async function install(target: SshTarget, platform: string): Promise<Installed> {
  const { computer, version, sha256, url } = await findPackage(platform);
  const folder = `"$HOME/.tarnwick-server/"${quoteShellArg(version)}`;
  const done = "echo __tw_installed__";
  const own = `"$HOME/.tarnwick-server/computers/"${computer}`;
  const look = [
    // Other computers remove what nobody wants.
    `umask 077; mkdir -p ${own} && echo ${quoteShellArg(version)} > ${own}/version`,
    `[ ! -x ${folder}/tarnwick-orchestratord ] || ${done}`,
  ].join("\n");
  const present = await runSshCommand(target, script(look));
  if (present.includes("__tw_installed__")) return { folder, computer };
  const unpack = [
    "set -e; umask 077",
    `new=${folder}.$$; mkdir -p "$new"; trap 'rm -rf "$new"' EXIT; cat > "$new/package"`,
    `digest=$( (sha256sum "$new/package" || shasum -a 256 "$new/package") 2>/dev/null | cut -c 1-64)`,
    `[ "$digest" = ${quoteShellArg(sha256)} ] || { echo "The remote server arrived damaged." >&2; exit 1; }`,
    `tar -xzf "$new/package" -C "$new"; rm "$new/package"`,
    // Somebody else may have been quicker.
    `[ -d ${folder} ] || mv "$new" ${folder}; ${done}`,
  ].join("\n");
  const ssh = [...sshBatchArgs(target, { seconds: 15 }), "--", script(unpack)];
  const sent = await askThisComputer<CommandResult>("/v1/remote/send", { url, ssh });
  const output = withAdvice(outputOf(sent), target);
  if (!output.includes("__tw_installed__"))
    throw new StepError(output || "Install failed", output || "Remote server install failed");
  return { folder, computer };
}

async function launch(
  target: SshTarget,
  folder: string,
  computer: string,
): Promise<Omit<HostServer, "platform">> {
  const command = `${folder}/tarnwick-orchestratord start ${computer} ${tunnelPortsFor(target).remote}`;
  const output = await runSshCommand(target, script(command));
  const place = /__tw_up__ (\{.*\})/.exec(output)?.[1];
  if (!place)
    throw new StepError(
      `Remote server did not become healthy. ${output}`,
      `Remote server failed to start. ${output}`,
    );
  return JSON.parse(place) as Omit<HostServer, "platform">;
}

async function connect(target: SshTarget, server: HostServer): Promise<Tunnel> {
  const { folder: link } = await askThisComputer<HostLink>("/v1/remote/links", { host: target.label });
  let output = "";
  let hasEnded = false;
  const end = Promise.withResolvers<void>();
  let session: PtySession | undefined;
  try {
    // What an earlier connection left there would be in the way.
    await runSshCommand(target, script(`rm -f ${quoteShellArg(server.models)}`));
    const options = [
      ...["-N", "-M", "-S", `${link}/control`],
      ...["-o", "ExitOnForwardFailure=yes", ...NOTICE_CUT_LINE],
      ...["-L", `${link}/service:127.0.0.1:${server.port}`, "-R", `${server.models}:${link}/models`],
    ];
    session = await spawnPty(
      { cmd: "ssh", args: sshBatchArgs(target, { options, seconds: 15 }), cols: 200, rows: 24 },
      {
        onData: (data) => {
          output += data;
        },
        onExit: () => {
          hasEnded = true;
          end.resolve();
        },
      },
    );
    const wanted = { folder: link, socket: "service", port: tunnelPortsFor(target).local };
    const { port: localPort } = await askThisComputer<HostPort>("/v1/remote/ports", wanted);
    const answering = await waitForHealthy(`http://127.0.0.1:${localPort}`, TUNNEL_MS, () => hasEnded);
    if (answering !== server.pid)
      throw new StepError(
        `Tunnel did not come up. ${output.trim()}`.trim(),
        `SSH tunnel health check failed. ${output.trim()}`.trim(),
      );
    return { target, server, localPort, session, ended: end.promise, link };
  } catch (error) {
    session?.kill();
    closeLink(link);
    throw error;
  }
}

export function closeLink(folder: string): Promise<void> {
  return askThisComputer<void>("/v1/remote/links/close", { folder }).catch(() => {});
}
