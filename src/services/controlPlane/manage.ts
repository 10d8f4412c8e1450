/** Calls of the business suites that other modules make as well. */
import type { ItProject, NewItIssue } from "../../lib/manage/it.ts";
import type { CapturedEmail, CaptureResult } from "../../lib/manage/sales.ts";
import { type ModuleRequest, moduleRequest } from "./client.ts";

export const manageRequest = moduleRequest("/v1/manage");
/** A board of thousands of cards comes only when it has changed: the page's own transport keeps the last answer. */
export const boardRequest: ModuleRequest = (path) => manageRequest(path, { transport: fetch });

export const listItProjects = async (): Promise<ItProject[]> =>
  (await manageRequest<{ projects: ItProject[] }>("/it/projects")).projects;

/** Answers the new issue, of which most callers show the key ("OPS-12"). */
export const createItIssue = (issue: NewItIssue): Promise<{ id: string; key: string }> =>
  manageRequest("/it/issues", { method: "POST", body: issue });

/** Logs a mail on the contact with the address and on their company; both are made when they are new. */
export const captureSalesEmail = (email: CapturedEmail): Promise<CaptureResult> =>
  manageRequest("/sales/capture", { method: "POST", body: email });
