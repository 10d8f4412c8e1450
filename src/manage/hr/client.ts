/*
 * Wraps the HR endpoints for settings, people, leave and onboarding checklists in typed functions.
 * Reads unpack the list from its envelope where the answer has one; the leave and checklist
 * changes go through one POST helper, whose answer stays untyped.
 */
import type {
  Holiday,
  HrPerson,
  HrSettings,
  LeaveBalance,
  LeaveRequest,
  NewChecklist,
  NewLeave,
  OnboardingChecklist,
} from "../../lib/manage/hr.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { manageRequest } from "../../services/controlPlane/manage.ts";

/**
 * Keeps an id or a search text within its own part of the address: "a/b" becomes "a%2Fb" instead
 * of adding a path segment.
 */
const part = encodeURIComponent;
const post = (path: string, body?: unknown) => manageRequest(`/hr${path}`, { method: "POST", body });

export const getHrSettings = () => manageRequest<HrSettings>("/hr/settings");
/** `read`: as they were before the change. */
export const saveHrSettings = (holidays: readonly Holiday[], read: HrSettings) =>
  manageRequest<HrSettings>("/hr/settings", { method: "PUT", body: { holidays, read } });
export const searchHrPeople = async (query = "") =>
  (await manageRequest<{ people: HrPerson[] }>(`/hr/people?q=${part(query)}`)).people;

/**
 * Without a status, undefined is passed on to queryString along with the scope.
 */
export const listLeave = async (scope: "mine" | "team" | "all", status?: LeaveRequest["status"]) =>
  (await manageRequest<{ leave: LeaveRequest[] }>(`/hr/leave${queryString({ scope, status })}`)).leave;
export const getLeaveBalance = () => manageRequest<LeaveBalance>("/hr/leave/balance");
export const requestLeave = (leave: NewLeave) => post("/leave", leave);
export const decideLeave = (id: string, approve: boolean, note = "") =>
  post(`/leave/${part(id)}/decide`, { approve, note });
export const cancelLeave = (id: string) => post(`/leave/${part(id)}/cancel`);

export const listChecklists = async (onlyOpen = true) =>
  (await manageRequest<{ checklists: OnboardingChecklist[] }>(`/hr/checklists?open_only=${onlyOpen}`))
    .checklists;
export const startChecklist = (checklist: NewChecklist) => post("/checklists", checklist);
/**
 * Sends the wanted state, not a request to flip it, so the caller passes what done should be
 * afterwards.
 */
export const toggleChecklistItem = (checklistId: string, itemId: string, done: boolean) =>
  post(`/checklists/${part(checklistId)}/items/${itemId}/toggle?done=${done}`);
