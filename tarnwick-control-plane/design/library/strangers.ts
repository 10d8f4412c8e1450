/** Rows for strangers.test.ts. */
import type { Board } from "../../../src/lib/design/records.ts";
import { type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount, TestControlPlane } from "../../testing/testControlPlane.ts";
import { addAsset, changeAsset } from "./assets.ts";

/**
 * Each entry makes a record that belongs to `who` and lists the routes that lead to it, with the
 * query or body they need. The control plane is passed as a function, so it is asked for when a
 * record is made, not when this table is built.
 */
export const librarySubjects = (cloud: () => TestControlPlane): Record<string, Subject> => {
  // The file stays private in both cases and only the asset's visibility differs, so whatever a
  // teammate may read comes from the asset.
  const makeAsset = async (who: TestAccount, visibility: "private" | "workspace") => {
    const { db, files } = cloud().services;
    const file = {
      name: "a.txt",
      contentType: "text/plain",
      module: "design",
      visibility: "private",
    } as const;
    const { id: file_id } = await files.store(who.account, file, Buffer.from("text"));
    const { id } = addAsset(db, who.account, { file_id, prompt: secretOf(who), size: "1x1" });
    // `addAsset` isn't given a visibility here, so it is set in a second step.
    changeAsset(db, id, { visibility });
    return { id, file_id };
  };
  return {
    "design assets": {
      make: (who) => makeAsset(who, "private"),
      routes: {
        "GET /v1/design/assets": {},
        "PATCH /v1/design/assets/:id": { body: { license: "commercial" } },
        "DELETE /v1/design/assets/:id": {},
      },
    },
    "pictures that a teammate put on a shared board": {
      // The order of the two saves matters. The teammate, who may not read the file, puts node "a"
      // on the board first. When the owner then saves the same node, `showFiles` finds "a" among
      // the closed parts and doesn't count it as added by the owner, so the file stays closed.
      async make(who) {
        const { file_id } = await makeAsset(who, "private");
        const mate = await cloud().signUp("Mate", who);
        const board = await who.json<Board>("/v1/design/boards", { template_id: "blank" });
        const path = `/v1/design/boards/${board.id}`;
        await who.json(path, { visibility: "workspace" }, "PATCH");
        const nodes = [{ id: "a", type: "image", x: 0, y: 0, w: 9, h: 9, file_id }];
        await mate.json(path, { ...board, nodes, base_version: 1 }, "PUT");
        await who.json(path, { ...board, nodes, base_version: 2 }, "PUT");
        // The route below takes the id of a file, not of a board.
        return { id: file_id };
      },
      routes: { "GET /v1/files/:id/download": {} },
    },
    "design assets of the workspace": {
      make: (who) => makeAsset(who, "workspace"),
      routes: {
        "GET /v1/design/assets": { query: "scope=workspace", forTeammates: true },
        "PATCH /v1/design/assets/:id": { body: { visibility: "private" } },
        "DELETE /v1/design/assets/:id": {},
      },
    },
    "runs of the studio": {
      async make(who) {
        await who.json("/v1/design/studio/run", { tool: "generate", text: secretOf(who) });
        // The job is looked up in the tenant's list, as the answer to the run isn't used.
        return { id: cloud().services.jobs.list("studio", who.account.tenantId)[0]?.id ?? "" };
      },
      routes: { "GET /v1/design/studio/jobs/:id": {} },
    },
    "brand kits": {
      async make(who) {
        // The secret goes into the name, which the list shows to teammates too.
        const kit = { name: secretOf(who), colors: [], fonts: [], voice: "", is_default: false };
        return { id: (await who.json<{ id: string }>("/v1/design/brand-kits", kit)).id };
      },
      routes: {
        "GET /v1/design/brand-kits": { forTeammates: true },
        "PATCH /v1/design/brand-kits/:id": { body: { voice: "calm" } },
      },
    },
  };
};
