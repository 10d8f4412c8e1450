/** Settings of the service desk, as the application and the control plane exchange them. */

export interface BusinessHours {
  /** "Europe/Berlin" */
  tz: string;
  /** From 0, Monday, to 6. */
  days: number[];
  start: string;
  end: string;
  holidays: string[];
}

export interface ServiceDeskSettings {
  /** Takes requests by mail. */
  enabled: boolean;
  /** Whose people may write, beside those of the workspace. */
  allowed_domains: string[];
  /** The agent who answers first. */
  first_responder_agent_id: string | null;
  /** Hours to the first reply and to the solution, by priority. */
  sla: Record<string, [firstReply: number, resolution: number]>;
  /** Null: the targets count around the clock. */
  hours: BusinessHours | null;
  /** The help page is on. */
  portal: boolean;
}

export interface ServiceDesk extends ServiceDeskSettings {
  /** "" while nobody reads mail to it. */
  address: string;
  /** The control plane has an account to send and receive with. */
  has_mailbox: boolean;
  /** Why the last mail that nobody took stayed in the mailbox. */
  unread: string | null;
  can_edit: boolean;
}
