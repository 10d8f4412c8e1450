/** Object types, their records, sources and actions, as the application and the control plane exchange them. */

export const PROPERTY_TYPES = ["string", "number", "boolean", "date", "datetime"] as const;

export interface ObjectProperty {
  /** For machines: "due_date". */
  name: string;
  /** For people: "Due date". */
  label: string;
  /** One of PROPERTY_TYPES; what the user typed is judged by the cloud. */
  type: string;
  required: boolean;
}

export interface ObjectType {
  id: string;
  name: string;
  api_name: string;
  description: string;
  properties: ObjectProperty[];
  /** Tells an object from the others in every import. */
  key_property: string;
  title_property: string;
  /** How many there are. */
  objects?: number;
}

export interface DataOverview {
  types: ObjectType[];
  objects: number;
  sources: number;
  failing_sources: number;
  pending_approvals: number;
  /** The user may approve and set up. */
  can_configure: boolean;
}

export type PropValue = string | number | boolean;

export const FILTER_OPERATORS = [
  "eq",
  "ne",
  "gt",
  "gte",
  "lt",
  "lte",
  "contains",
  "in",
  "empty",
  "not_empty",
] as const;
export type FilterOperator = (typeof FILTER_OPERATORS)[number];
export const takesValue = (op: FilterOperator): boolean => op !== "empty" && op !== "not_empty";

export interface ObjectFilter {
  prop: string;
  op: FilterOperator;
  value?: string | undefined;
}

export interface ObjectQuery {
  type_id: string;
  /** In name and key. */
  q?: string;
  where?: readonly ObjectFilter[];
  /** A property; without it, by name. */
  sort?: string;
  desc?: boolean;
  limit: number;
  offset?: number;
}

export interface ListedObject {
  id: string;
  props: Record<string, PropValue | undefined>;
}

export interface ObjectAction {
  id: string;
  type_id: string;
  name: string;
  /** "set_property" among others. */
  kind: string;
  config: {
    property?: string;
    /** Empty: any value. */
    allowed?: PropValue[];
    project_id?: string;
    agent_id?: string;
    instructions?: string;
  };
  min_role: "member" | "manager";
  requires_approval: boolean;
}

export interface DataObject extends ListedObject {
  type_id: string;
  key: string;
  /** May be empty. */
  title: string;
  links: {
    link_type_id: string;
    direction: "out" | "in";
    name: string;
    objects: { id: string; key: string; title: string }[];
    /** There are others; an older server doesn't say. */
    has_more?: boolean;
  }[];
  actions: (ObjectAction & { allowed: boolean })[];
  history: {
    id: string;
    action_id: string;
    status: string;
    result?: { key?: string; new?: PropValue | null } | null;
    created_at?: string | null;
  }[];
}

export interface DataSource {
  id: string;
  name: string;
  kind: "upload" | "http";
  type_id: string;
  schedule?: string | null;
  /** From the name of a column to that of a property. */
  mapping: Record<string, string>;
  last_status?: string | null;
  last_error?: string | null;
}

export interface NewSource {
  name: string;
  kind: DataSource["kind"];
  type_id: string;
  url?: string;
  schedule?: "daily";
  header_name?: string;
  header_value?: string;
}

export interface SyncResult {
  created: number;
  updated: number;
}
export interface UploadResult extends SyncResult {
  skipped: number;
  /** Each names its line. */
  errors: string[];
  /** Columns that fit no property. */
  unused?: string[];
}

export interface ActionRun {
  id: string;
  status: string;
  input: { value?: string | undefined; note?: string };
  created_at: string;
  /** What is to be done, to which object, and who asks for it. */
  action?: string;
  object?: string;
  by?: string | null;
}
