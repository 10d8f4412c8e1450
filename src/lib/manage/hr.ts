/** People, time off and checklists, as the application and the control plane exchange them. */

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

export const LEAVE_STATUSES = ["pending", "approved", "declined", "cancelled"] as const;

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
  status: (typeof LEAVE_STATUSES)[number];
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

export const CHECKLIST_KINDS = ["onboarding", "offboarding"] as const;
export type ChecklistKind = (typeof CHECKLIST_KINDS)[number];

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
