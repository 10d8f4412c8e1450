import { moduleRequest } from "../../services/controlPlane/client.ts";

export const PROPERTY_TYPES = ["string", "number", "boolean", "date", "datetime"] as const;

export interface ObjectProperty {
  /** For machines: "due_date". */
  name: string;
  /** As it was typed: "Due date". */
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
  value?: string;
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
  config: { property?: string; allowed?: PropValue[] };
  min_role: string;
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
  errors: string[];
}

export interface ActionRun {
  id: string;
  status: string;
  input: { value?: string; note?: string };
  created_at: string;
  /** What is to be done, to which object, and who asks for it. */
  action?: string;
  object?: string;
  by?: string | null;
}

export function objectsQueryString({
  type_id,
  q,
  where = [],
  sort,
  desc,
  limit,
  offset,
}: ObjectQuery): string {
  const query = new URLSearchParams({ type_id });
  if (q) query.append("q", q);
  for (const { prop, op, value = "" } of where)
    query.append("where", takesValue(op) ? `${prop}:${op}:${value}` : `${prop}:${op}`);
  if (sort) query.append("sort", sort);
  if (desc) query.append("desc", "true");
  query.append("limit", String(limit));
  if (offset) query.append("offset", String(offset));
  return `?${query}`;
}

const dataRequest = moduleRequest("/v1/manage/data");
const part = encodeURIComponent;
const post = <T = unknown>(path: string, body?: unknown) => dataRequest<T>(path, { method: "POST", body });

export const getDataOverview = () => dataRequest<DataOverview>("/overview");
export const createObjectType = (type: Omit<ObjectType, "id" | "objects">) => post("/types", type);
export const listDataObjects = (query: ObjectQuery) =>
  dataRequest<{ objects: ListedObject[]; total: number }>(`/objects${objectsQueryString(query)}`);
export const getDataObject = (id: string) => dataRequest<DataObject>(`/objects/${part(id)}`);
export const askData = (question: string) =>
  post<{ type_id: string; where: ObjectFilter[]; sort?: string | null; note: string }>("/ask", { question });
export const listDataSources = async () => (await dataRequest<{ sources: DataSource[] }>("/sources")).sources;
export const createDataSource = (source: NewSource) => post("/sources", source);
export const updateDataSource = (id: string, source: Omit<DataSource, "id">) =>
  dataRequest<DataSource>(`/sources/${part(id)}`, { method: "PUT", body: source });
export const deleteDataSource = (id: string) => dataRequest(`/sources/${part(id)}`, { method: "DELETE" });
export const uploadSourceData = (id: string, body: string, contentType: "text/csv" | "application/json") =>
  dataRequest<UploadResult>(`/sources/${part(id)}/upload`, { method: "POST", body, contentType });
export const syncDataSource = (id: string) => post<SyncResult>(`/sources/${part(id)}/sync`);
export const createObjectAction = (action: Omit<ObjectAction, "id">) => post("/actions", action);
export const runObjectAction = (id: string, actionId: string, input: { value?: string; note: string }) =>
  post(`/objects/${part(id)}/actions/${part(actionId)}`, input);
export const listActionRuns = async (status: string) =>
  (await dataRequest<{ runs: ActionRun[] }>(`/action-runs?status=${part(status)}`)).runs;
export const decideActionRun = (id: string, approve: boolean) =>
  post(`/action-runs/${part(id)}/decide`, { approve });

/** How a property's value is read. */
export function formatPropValue(value: PropValue | null | undefined): string {
  if (typeof value === "boolean") return value ? "Yes" : "No";
  return value === null || value === undefined ? "—" : String(value);
}
