/** The people of the workspace: members of channels, assignees, holders of things. */
import { cloudRequest } from "./client.ts";

export interface WorkspacePerson {
  id: string;
  name: string;
  online: boolean;
  /** The signed-in user. */
  you: boolean;
}

export const listPeople = async (signal?: AbortSignal): Promise<WorkspacePerson[]> =>
  (await cloudRequest<{ people: WorkspacePerson[] }>("/v1/spaces/people", { signal })).people;
