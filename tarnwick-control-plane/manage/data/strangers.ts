/** Rows for strangers.test.ts. */
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

const BASE = "/v1/manage/data";

/**
 * Creates an object type and an upload source that belongs to it, both named with the account's
 * secret. The id of the type isn't taken from the reply to its creation but looked up in the
 * overview afterwards, so the type has to be posted first.
 */
async function makeSource(who: TestAccount): Promise<Ids> {
  const secret = secretOf(who);
  const properties = ["id", "status"].map((name) => ({ name, label: name, type: "string" }));
  // A random name lets the lookup below find exactly this type. The leading "t" keeps it from
  // starting with a digit, as a UUID may.
  const api_name = `t${crypto.randomUUID().replaceAll("-", "")}`;
  const type = { name: secret, api_name, properties, key_property: "id", title_property: "id" };
  await who.json(`${BASE}/types`, type);
  const { types } = await who.json<{ types: { id: string; api_name: string }[] }>(`${BASE}/overview`);
  const type_id = types.find((one) => one.api_name === api_name)?.id ?? "";
  const source = { name: secret, kind: "upload", type_id };
  return { id: (await who.json<{ id: string }>(`${BASE}/sources`, source)).id, type: type_id };
}

/**
 * Uploads a single row that has only an id. The secret is that id, which is both key and title of
 * the type, so the object carries it. The status is left out and is what the action sets later.
 */
async function makeObject(who: TestAccount): Promise<Ids> {
  const { id: source, type = "" } = await makeSource(who);
  await who.json(`${BASE}/sources/${source}/upload`, [{ id: secretOf(who) }]);
  const { objects } = await who.json<{ objects: { id: string }[] }>(`${BASE}/objects?type_id=${type}`);
  const config = { property: "status", allowed: [] };
  // With approval required, a run of the action stays pending, which the subject for change
  // requests below relies on when it looks for pending runs.
  const action = { type_id: type, name: "Set", kind: "set_property", config, requires_approval: true };
  await who.json(`${BASE}/actions`, action);
  const id = objects[0]?.id ?? "";
  const { actions } = await who.json<{ actions: { id: string }[] }>(`${BASE}/objects/${id}`);
  return { id, action: actions[0]?.id ?? "" };
}

export const dataSubjects: Record<string, Subject> = {
  "data sources": {
    make: makeSource,
    routes: {
      [`GET ${BASE}/overview`]: { forTeammates: true },
      [`GET ${BASE}/sources`]: {},
      [`PUT ${BASE}/sources/:id`]: { body: ({ type }) => ({ name: "renamed", type_id: type, mapping: {} }) },
      [`POST ${BASE}/sources/:id/upload`]: { body: [{ id: "1" }] },
      [`DELETE ${BASE}/sources/:id`]: {},
      [`POST ${BASE}/sources/:id/restore`]: {},
    },
  },
  "business objects": {
    make: makeObject,
    routes: {
      [`GET ${BASE}/objects/:id`]: { forTeammates: true },
      [`POST ${BASE}/objects/:id/actions/:action`]: { forTeammates: true, body: { value: "new" } },
    },
  },
  "requests to change business objects": {
    // Runs the action with the secret as its note, then takes the last pending run as the request
    // to be decided.
    async make(who) {
      const { id, action } = await makeObject(who);
      await who.json(`${BASE}/objects/${id}/actions/${action}`, { value: "new", note: secretOf(who) });
      const { runs } = await who.json<{ runs: { id: string }[] }>(`${BASE}/action-runs?status=pending`);
      return { id: runs.at(-1)?.id ?? "" };
    },
    routes: {
      [`GET ${BASE}/action-runs`]: {},
      [`POST ${BASE}/action-runs/:id/decide`]: { body: { approve: true } },
    },
  },
};
