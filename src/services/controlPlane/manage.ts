/** Calls of the business suites that other modules make as well. */
import { moduleRequest } from "./client.ts";

export const manageRequest = moduleRequest("/v1/manage");

export interface ItProject {
  id: string;
  /** "OPS", with which the keys of its issues begin. */
  key: string;
  name: string;
  archived: boolean;
}

export const listItProjects = async (): Promise<ItProject[]> =>
  (await manageRequest<{ projects: ItProject[] }>("/it/projects")).projects;

export interface NewItIssue {
  project_id: string;
  title: string;
  description?: string;
  /** The message in Spaces that it is made of. */
  from_message_id?: number;
}

/** Answers the new issue, of which most callers show the key ("OPS-12"). */
export const createItIssue = (issue: NewItIssue): Promise<{ id: string; key: string }> =>
  manageRequest("/it/issues", { method: "POST", body: issue });

export interface CapturedEmail {
  email: string;
  name: string;
  subject: string;
  excerpt: string;
  direction: "sent" | "received";
}

export interface CaptureResult {
  contact: { name: string };
  /** The company; null when it isn't known. */
  account: { name: string } | null;
  created_contact: boolean;
  created_account: boolean;
}

/** Logs a mail on the contact with the address and on their company; both are made when they are new. */
export const captureSalesEmail = (email: CapturedEmail): Promise<CaptureResult> =>
  manageRequest("/sales/capture", { method: "POST", body: email });
