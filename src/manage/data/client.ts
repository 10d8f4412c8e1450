/*
 * Wraps the data endpoints in typed functions over one request helper, and turns an object search
 * into its query string. Ids and statuses are encoded before they enter a path or query. Property
 * values are made readable by a formatter that the views share.
 */
import {
  type ActionRun,
  type DataObject,
  type DataOverview,
  type DataSource,
  type ListedObject,
  type NewSource,
  type ObjectAction,
  type ObjectFilter,
  type ObjectQuery,
  type ObjectType,
  type PropValue,
  type SyncResult,
  takesValue,
  type UploadResult,
} from "../../lib/manage/data.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";

/**
 * Builds the string in a fixed order of parameters. For type “t1”, a filter of `tier`, `eq` and
 * “gold” and a limit of 50, it gives `?type_id=t1&where=tier%3Aeq%3Agold&limit=50`, provided that
 * `eq` takes a value.
 */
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
  // An empty search, an empty sort, a false `desc` and an offset of 0 are left out, while the
  // limit is always sent.
  if (q) query.append("q", q);
  // Filters repeat the `where` parameter, one for each. An operator that takes a value but has
  // none still ends in a colon, which sets it apart from one without a value.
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
/**
 * Without a type argument the answer is `unknown`, so callers that read the answer name its type.
 */
const post = <T = unknown>(path: string, body?: unknown) => dataRequest<T>(path, { method: "POST", body });

export const getDataOverview = () => dataRequest<DataOverview>("/overview");
export const createObjectType = (type: Omit<ObjectType, "id" | "objects">) => post("/types", type);
export const listDataObjects = (query: ObjectQuery) =>
  dataRequest<{ objects: ListedObject[]; total: number }>(`/objects${objectsQueryString(query)}`);
export const getDataObject = (id: string) => dataRequest<DataObject>(`/objects/${part(id)}`);
/**
 * The answer uses the field names of an `ObjectQuery` for type, filters and sort; `note` is text
 * for the user.
 */
export const askData = (question: string) =>
  post<{ type_id: string; where: ObjectFilter[]; sort?: string | null; note: string }>("/ask", { question });
export const listDataSources = async () => (await dataRequest<{ sources: DataSource[] }>("/sources")).sources;
export const createDataSource = (source: NewSource) => post("/sources", source);
/** `read`: as it was before the change. */
export const updateDataSource = (id: string, source: Omit<DataSource, "id">, read: DataSource) =>
  dataRequest<DataSource>(`/sources/${part(id)}`, { method: "PUT", body: { ...source, read } });
export const deleteDataSource = (id: string) => dataRequest(`/sources/${part(id)}`, { method: "DELETE" });
/**
 * Takes the id of the deleted source, so the caller has to keep it for an undo.
 */
export const restoreDataSource = (id: string) => post(`/sources/${part(id)}/restore`);
/**
 * The body is the file's text as it is; `contentType` tells the server how to read it.
 */
export const uploadSourceData = (id: string, body: string, contentType: "text/csv" | "application/json") =>
  dataRequest<UploadResult>(`/sources/${part(id)}/upload`, { method: "POST", body, contentType });
export const syncDataSource = (id: string) => post<SyncResult>(`/sources/${part(id)}/sync`);
export const createObjectAction = (action: Omit<ObjectAction, "id">) => post("/actions", action);
/**
 * `value` is always text here, whatever the type of the property; it is absent for actions that
 * set none.
 */
export const runObjectAction = (id: string, actionId: string, input: { value?: string; note: string }) =>
  post(`/objects/${part(id)}/actions/${part(actionId)}`, input);
export const listActionRuns = async (status: string) =>
  (await dataRequest<{ runs: ActionRun[] }>(`/action-runs?status=${part(status)}`)).runs;
/**
 * One endpoint serves both decisions: false rejects the run.
 */
export const decideActionRun = (id: string, approve: boolean) =>
  post(`/action-runs/${part(id)}/decide`, { approve });

/** How a property's value is read. */
export function formatPropValue(value: PropValue | null | undefined): string {
  // Booleans are handled first, as `String` would give “true” or “false”.
  if (typeof value === "boolean") return value ? "Yes" : "No";
  // Just null and undefined become a dash; 0 reads “0” and an empty text stays empty.
  return value === null || value === undefined ? "—" : String(value);
}
