/** The people of the workspace: members of channels, assignees, holders of things. */
import { cloudRequest } from "./client.ts";

export interface WorkspacePerson {
  id: string;
  name: string;
  online: boolean;
  /** The signed-in user. */
  you: boolean;
}

interface Everybody {
  people: WorkspacePerson[];
  /** Who has left: their names still stand on what they wrote and held. */
  former: Pick<WorkspacePerson, "id" | "name">[];
}

export const listEverybody = async (signal?: AbortSignal): Promise<Everybody> => ({
  // Earlier versions of the control plane don't tell.
  former: [],
  ...(await cloudRequest<Pick<Everybody, "people">>("/v1/spaces/people", { signal })),
});
export const listPeople = async (signal?: AbortSignal): Promise<WorkspacePerson[]> =>
  (await listEverybody(signal)).people;
