/** What a computer and the control plane tell each other for phones that steer its agents. */

export interface RemoteLine {
  /** "you", "agent", "tool", "info" or "error". */
  kind: string;
  text: string;
}

export interface RemoteAgentSnapshot {
  id: string;
  title: string;
  status: string;
  /** Last segment of the workspace root. */
  workspace: string;
  /** ISO 8601. */
  updated_at: string;
  lines: RemoteLine[];
}

/** A phone that asks to be paired; both sides show the code. */
export interface RemotePairing {
  id: string;
  client_name: string;
  code: string;
}

export interface RemoteCommand {
  id: string;
  agent_id: string;
  /** "stop" stops the agent; anything else sends `text` as a follow-up. */
  kind: string;
  text: string;
}

export interface RemoteWork {
  pairings?: RemotePairing[];
  commands?: RemoteCommand[];
}

export interface RemoteDevice {
  device_key: string;
  name: string;
  platform: string;
  app_version: string;
}
