import { manageRequest } from "../../services/controlPlane/manage.ts";

export interface HrPerson {
  user_id: string;
  name: string;
  email: string;
  title: string;
  department: string;
  location: string;
  /** Null at the top. */
  manager_user_id: string | null;
}

export interface Holiday {
  date: string;
  name: string;
}

export interface HrSettings {
  holidays: Holiday[];
  /** The signed-in user has the HR role. */
  is_hr: boolean;
}

/** In days. */
export interface LeaveBalance {
  year: number;
  vacation_left: number;
  vacation_allowance: number;
  sick_used: number;
}

export const LEAVE_TYPES = ["vacation", "sick", "personal", "parental", "other"] as const;
export type LeaveType = (typeof LEAVE_TYPES)[number];

export interface NewLeave {
  type: LeaveType;
  starts_on: string;
  /** Included. */
  ends_on: string;
  note: string;
  half_day: "am" | "pm" | null;
}

export interface LeaveRequest extends NewLeave {
  id: string;
  /** Of whoever asks. */
  name: string;
  days: number;
  /** "pending", "approved", or how it ended. */
  status: string;
  decision_note: string;
}

export interface ChecklistItem {
  id: string;
  title: string;
  done: boolean;
  /** "it" for what IT does. */
  owner: string;
  it_issue_id: string | null;
  assignee_user_id: string | null;
  due_on?: string | null;
}

export type ChecklistKind = "onboarding" | "offboarding";

export interface OnboardingChecklist {
  id: string;
  kind: ChecklistKind;
  subject_name: string;
  /** The first day, or the last one. */
  starts_on?: string | null;
  items: ChecklistItem[];
}

export type NewChecklist = { kind: ChecklistKind; starts_on?: string } & (
  | { subject_user_id: string }
  | { subject_name: string }
);

const part = encodeURIComponent;
const post = (path: string, body?: unknown) => manageRequest(`/hr${path}`, { method: "POST", body });

export const getHrSettings = () => manageRequest<HrSettings>("/hr/settings");
/** `read`: as they were before the change. */
export const saveHrSettings = (holidays: readonly Holiday[], read: HrSettings) =>
  manageRequest<HrSettings>("/hr/settings", { method: "PUT", body: { holidays, read } });
export const searchHrPeople = async (query = "") =>
  (await manageRequest<{ people: HrPerson[] }>(`/hr/people?q=${part(query)}`)).people;

export const listLeave = async (scope: "mine" | "team" | "all") =>
  (await manageRequest<{ leave: LeaveRequest[] }>(`/hr/leave?scope=${scope}`)).leave;
export const getLeaveBalance = () => manageRequest<LeaveBalance>("/hr/leave/balance");
export const requestLeave = (leave: NewLeave) => post("/leave", leave);
export const decideLeave = (id: string, approve: boolean, note = "") =>
  post(`/leave/${part(id)}/decide`, { approve, note });
export const cancelLeave = (id: string) => post(`/leave/${part(id)}/cancel`);

export const listChecklists = async (onlyOpen = true) =>
  (await manageRequest<{ checklists: OnboardingChecklist[] }>(`/hr/checklists?open_only=${onlyOpen}`))
    .checklists;
export const startChecklist = (checklist: NewChecklist) => post("/checklists", checklist);
export const toggleChecklistItem = (checklistId: string, itemId: string) =>
  post(`/checklists/${part(checklistId)}/items/${itemId}/toggle`);
