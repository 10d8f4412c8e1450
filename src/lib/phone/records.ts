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
  /** Names the question that a message to the agent would answer. */
  question_id?: string | undefined;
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
  /**
   * The question that the phone showed when it was sent, "" for none. Only pages from before an update don't tell:
   * theirs answers whatever is asked when it arrives.
   */
  question_id?: string | null | undefined;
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
