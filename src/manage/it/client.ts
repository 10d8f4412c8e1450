/*
 * Requests for projects, boards, sprints and issues. Most changes go through the small post
 * helper, while changing an issue's fields is a PATCH that also carries the values read before.
 * The board has its own request function, and its answer is unwrapped to the bare columns.
 */
import type {
  BoardColumn,
  IssueChange,
  IssueRead,
  ItIssueDetails,
  ItProject,
  Sprint,
} from "../../lib/manage/it.ts";
import type { ColumnPart } from "../../lib/newest.ts";
import type { Spot } from "../../lib/ranks.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { boardRequest, manageRequest } from "../../services/controlPlane/manage.ts";

const part = encodeURIComponent;
/**
 * The answer type defaults to void, so a caller that needs the created record has to name its
 * type, as createSprint does.
 */
const post = <T = void>(path: string, body: unknown) => manageRequest<T>(path, { method: "POST", body });

export const createItProject = (key: string, name: string) => post<ItProject>("/it/projects", { key, name });

/**
 * Without a done part, both done parameters are undefined, and so is sprint unless only the
 * running one is wanted. Callers get the columns without the object around them.
 */
export const getItBoard = async (projectId: string, onlyRunningSprint: boolean, done?: ColumnPart) =>
  (
    await boardRequest<{ columns: BoardColumn[] }>(
      `/it/projects/${part(projectId)}/board${queryString({
        sprint: onlyRunningSprint ? "active" : undefined,
        done: done?.newest,
        done_since: done?.since,
      })}`,
    )
  ).columns;

export const listSprints = (projectId: string) =>
  manageRequest<{ sprints: Sprint[]; can_plan: boolean }>(`/it/projects/${part(projectId)}/sprints`);
export const createSprint = (projectId: string, fields: Pick<Sprint, "name" | "goal">) =>
  post<Sprint>(`/it/projects/${part(projectId)}/sprints`, fields);
/**
 * Nothing needs to be told beyond the id in the path, so the body is an empty object.
 */
export const startSprint = (id: string) => post(`/it/sprints/${part(id)}/start`, {});
/** What is unfinished goes to the other sprint; null: to the backlog. */
export const completeSprint = (id: string, moveTo: string | null) =>
  post(`/it/sprints/${part(id)}/complete`, { move_to: moveTo });
export const resumeSprint = (id: string) => post(`/it/sprints/${part(id)}/resume`, {});

const issuePath = (id: string) => `/it/issues/${part(id)}`;
export const getItIssue = (id: string) => manageRequest<ItIssueDetails>(issuePath(id));
export const updateItIssue = (id: string, change: IssueChange, read: IssueRead) =>
  manageRequest(issuePath(id), { method: "PATCH", body: { ...change, read } });
/**
 * The fields of the spot are spread beside the status, so column and position change in one
 * request.
 */
export const moveItIssue = (id: string, status: string, spot: Spot) =>
  post(`${issuePath(id)}/move`, { status, ...spot });
/**
 * A comment is public only when the caller says so; leaving the argument out sends false.
 */
export const commentOnItIssue = (id: string, body: string, isPublic = false) =>
  post(`${issuePath(id)}/comments`, { body, public: isPublic });

export const assignIssueToAgent = (id: string, agent_id: string) =>
  post(`${issuePath(id)}/agent`, { agent_id });
/**
 * Only asks for the address of the file; fetching the file is left to the caller.
 */
export const getIssueFileUrl = async (id: string, fileId: string) =>
  (await manageRequest<{ url: string }>(`${issuePath(id)}/files/${part(fileId)}/download`)).url;
