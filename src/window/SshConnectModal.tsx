/*
 * Takes the user from a host to work on that host in two steps. `connect` parses and tests the
 * host text; once it succeeds, `target` is set, which replaces the lists of hosts with a choice of
 * folder and changes what the main button does. `openWorkspace` then connects with that folder and
 * feeds `progress`, while `openTerminal` needs the host alone. These paths run through one
 * `useAction`, whose `busy` disables the controls and whose `error` appears below them. Editing
 * the host goes back to the first step.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../app/controls/Button.tsx";
import { Modal } from "../app/controls/Modal.tsx";
import { TextField } from "../app/controls/TextField.tsx";
import { Icon, type IconName } from "../app/icons/Icon.tsx";
import { useAction } from "../app/useAction.ts";
import {
  addSshRecent,
  connectRemoteSsh,
  listRemoteRepos,
  loadSshRecents,
  type RemoteSshProgress,
  readSshConfigHosts,
  type SshConfigHost,
  takeRemoteOpenRequest,
  testSshConnection,
} from "../services/remote/index.ts";
import { parseSshTarget, requestSshTerminal, type SshTarget } from "../services/ssh.ts";
import "./sshConnect.css";

/**
 * Position of the progress bar for a phase, since the bar is drawn from the phase alone. `ready`
 * and `error` both fill it; the icon and message tell them apart.
 */
const SSH_PROGRESS_PERCENT: Record<RemoteSshProgress["phase"], number> = {
  connecting: 10,
  detecting: 25,
  installing: 50,
  launching: 70,
  tunneling: 88,
  ready: 100,
  error: 100,
};

interface SshConnectModalProps {
  onClose(): void;
  /** A terminal or a folder of the host is open now. */
  onConnected(): void;
}

/** Asks for a host and a folder there; the window then works on that computer. */
export function SshConnectModal({ onClose, onConnected }: SshConnectModalProps) {
  const [host, setHost] = useState("");
  const [folder, setFolder] = useState("");
  const [folders, setFolders] = useState<string[]>([]);
  // Null until a host has passed its test; it also decides which of the two steps is drawn.
  const [target, setTarget] = useState<SshTarget | null>(null);
  // While this is set, the folder field and list are hidden, so it must return to null before
  // another folder can be chosen.
  const [progress, setProgress] = useState<RemoteSshProgress | null>(null);
  const [configHosts, setConfigHosts] = useState<SshConfigHost[]>([]);
  const { busy, error, run: attempt, forget } = useAction();

  // Throws on a malformed host or a failed test, so that the surrounding `attempt` ends there.
  // Recents and state are written only after the test, which keeps hosts that failed out of the
  // list. The target is also returned, because the state set here is not visible to the caller
  // until the next render.
  const connect = async (text: string): Promise<SshTarget> => {
    const found = parseSshTarget(text);
    if (!found) throw new Error("Enter a host like user@host or user@host:port.");
    const probe = await testSshConnection(found);
    if (!probe.ok) throw new Error(probe.error || "Could not connect.");
    addSshRecent(text);
    // A host picked from a list was never typed, so the field has to be filled here.
    setHost(text);
    setTarget(found);
    return found;
  };
  // The folder is `wanted` if given, else the first one listed, else the home folder: with nothing
  // wanted and "/srv/a", "/srv/b" listed, the field starts with "/srv/a".
  const connectAndList = (text: string, wanted = "") =>
    attempt(async () => {
      const found = await connect(text);
      // The list is only a help. If it cannot be read, the connection still counts and the folder
      // can be typed.
      const listed = await listRemoteRepos(found).catch(() => []);
      setFolders(listed);
      setFolder(wanted || listed[0] || "~");
    });
  const openTerminal = () =>
    attempt(async () => {
      // Tests the text in the field again, even when `target` is already set.
      requestSshTerminal(await connect(host));
      onConnected();
    });
  const openWorkspace = () =>
    attempt(async () => {
      if (!target) return;
      try {
        // A blank folder means the home folder. `setProgress` receives the phases as they come.
        await connectRemoteSsh(target, folder.trim() || "~", setProgress);
      } catch (problem) {
        // Another folder may be all that is needed.
        setProgress(null);
        // Thrown on so that `attempt` sees the failure and `onConnected` is not reached.
        throw problem;
      }
      onConnected();
    });

  // Keeps the function of the first render, so the effect below can run once without listing it as
  // a dependency. That works because the function gets its host and folder as arguments instead of
  // reading them from state.
  const start = useRef(connectAndList);
  useEffect(() => {
    void readSshConfigHosts().then(setConfigHosts);
    const request = takeRemoteOpenRequest();
    if (!request) return;
    // Set before connecting, since `connect` fills the field only on success; after a failure the
    // host can then still be corrected.
    setHost(request.host);
    void start.current(request.host, request.folder);
  }, []);

  // Closing by way of the modal itself is ignored during an attempt, just as Cancel is disabled.
  const close = () => {
    if (!busy) onClose();
  };
  const isBlank = !host.trim();
  return (
    <Modal
      title="Connect to SSH host"
      width={520}
      onClose={close}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button disabled={busy || isBlank} onClick={() => void openTerminal()}>
            Open Terminal
          </Button>
          {target ? (
            <Button variant="primary" disabled={busy} onClick={() => void openWorkspace()}>
              {busy ? (progress?.message ?? "Provisioning…") : "Open Remote Workspace"}
            </Button>
          ) : (
            <Button variant="primary" disabled={busy || isBlank} onClick={() => void connectAndList(host)}>
              {busy ? "Connecting…" : "Open Remote Workspace…"}
            </Button>
          )}
        </>
      }
    >
      <div className="ssh">
        <TextField
          data-autofocus
          label="Host"
          placeholder="user@host  or  user@host:port"
          value={host}
          disabled={busy}
          onChange={(event) => {
            setHost(event.target.value);
            // Target, folders and progress belong to the former host. If the target stayed, the
            // main button would open a workspace there while the field showed another name.
            setTarget(null);
            setFolders([]);
            setProgress(null);
            forget();
          }}
          onKeyDown={(event) => event.key === "Enter" && void connectAndList(host)}
        />
        <p className="ssh-hint">
          Uses your existing SSH keys (key-based auth). “Open Remote Workspace” installs a small headless
          server on the host and runs the whole editor there — explorer, search, terminal, source control and
          agents.
        </p>
        {!target && (
          <>
            <PlaceList
              title="SSH config"
              icon="server"
              disabled={busy}
              places={configHosts.map(({ alias, hostName, user }) => ({
                text: user ? `${user}@${alias}` : alias,
                label: alias,
                detail: hostName,
              }))}
              onChoose={(text) => void connectAndList(text)}
            />
            <PlaceList
              title="Recent"
              icon="server"
              disabled={busy}
              places={loadSshRecents().map((text) => ({ text, label: text }))}
              onChoose={(text) => void connectAndList(text)}
            />
          </>
        )}
        {target && !progress && (
          <>
            <TextField
              label="Remote folder"
              placeholder="~ or /home/you/project"
              value={folder}
              disabled={busy}
              onChange={(event) => setFolder(event.target.value)}
              onKeyDown={(event) => event.key === "Enter" && void openWorkspace()}
            />
            <PlaceList
              title="Folders on the host"
              icon="folder"
              disabled={busy}
              chosen={folder}
              places={folders.map((text) => ({ text, label: text }))}
              onChoose={setFolder}
            />
          </>
        )}
        {progress && <Progress {...progress} />}
        {error && (
          <p className="ssh-error" role="alert">
            {error}
          </p>
        )}
      </div>
    </Modal>
  );
}

/**
 * Phases without an entry are still under way and fall back to the "refresh" icon.
 */
const PHASE_ICONS: Partial<Record<RemoteSshProgress["phase"], IconName>> = { error: "x", ready: "check" };

const Progress = ({ phase, message }: RemoteSshProgress) => (
  <div className="ssh-progress" role="status">
    <progress max={100} value={SSH_PROGRESS_PERCENT[phase]} aria-label="Connecting" />
    <p>
      <Icon name={PHASE_ICONS[phase] ?? "refresh"} size={13} /> {message}
    </p>
  </div>
);

interface PlaceListProps {
  title: string;
  icon: IconName;
  /**
   * `text` is what `onChoose` receives and also the React key, so it should be unique within a
   * list.
   */
  places: { text: string; label: string; detail?: string | undefined }[];
  /**
   * Left out where a click acts at once; the buttons then carry no pressed state.
   */
  chosen?: string;
  disabled: boolean;
  onChoose(text: string): void;
}

/**
 * An empty list draws nothing, not even its heading.
 */
const PlaceList = ({ title, icon, places, chosen, disabled, onChoose }: PlaceListProps) =>
  places.length > 0 && (
    <section className="ssh-places" aria-label={title}>
      <h3>{title}</h3>
      {places.map(({ text, label, detail }) => (
        <button
          key={text}
          type="button"
          className="menu-row"
          disabled={disabled}
          aria-pressed={chosen === undefined ? undefined : chosen === text}
          data-tip={detail ? `${label} → ${detail}` : label}
          onClick={() => onChoose(text)}
        >
          <Icon name={icon} size={14} />
          <span className="menu-row-label">{label}</span>
          {detail && <small>{detail}</small>}
          {chosen === text && <Icon name="check" size={14} />}
        </button>
      ))}
    </section>
  );
