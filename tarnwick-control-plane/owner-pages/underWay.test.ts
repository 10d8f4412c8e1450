/*
 * Brings several pieces of Bob's work to a halt halfway, has Ada end his access, and then lets
 * them go on to see that none leaves a trace. The work is an upload, an upload address not yet
 * used, a live connection to a board, a question to the model about that board and a workflow run.
 * Both model questions wait on the one promise `answer`, so the order matters: all must be under
 * way before access ends, and `answer` may be resolved only after it.
 */
import { expect, test, vi } from "vitest";
import type { Board } from "../../src/lib/design/records.ts";
import { uploadToDrive } from "../testing/drive.ts";
import { holdRequest } from "../testing/heldRequest.ts";
import { openLive } from "../testing/liveClient.ts";
import { startModelServer, streamText } from "../testing/modelServer.ts";
import { hire } from "../testing/team.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";

test("what somebody has under way when their access ends changes nothing afterwards", async () => {
  const answer = Promise.withResolvers<void>();
  const upstream = await startModelServer(async (_request, reply) => {
    await answer.promise;
    streamText(reply, JSON.stringify({ title: "Bob's", summary: "Done", layers: [] }));
  });
  const cloud = await startTestControlPlane({ models: { url: upstream.url } });
  try {
    const ada = await cloud.signUp("Ada");
    const bob = await cloud.signUp("Bob", ada);
    const { db } = cloud.services;

    const plan = await uploadToDrive(ada, { name: "plan.txt" }, "ada's");
    const share = { doc_id: plan.doc_id, email: "bob@example.com", role: "editor" };
    await ada.json("/v1/drive/shares", share);
    // One byte per character, so `content.length` is also the size in bytes that the ticket
    // declares.
    const content = "b".repeat(3_000_000);
    const ticket = await bob.json<{
      file: { id: string };
      upload: { url: string; fields: { ticket: string } };
    }>("/v1/drive/files", { size_bytes: content.length, replaces: plan.id });
    const formOf = ({ upload }: typeof ticket, text: string) => {
      const form = new FormData();
      form.append("ticket", upload.fields.ticket);
      form.append("file", new File([text], "plan.txt"));
      return form;
    };
    // The Response is there to turn the form into raw text. Header and body have to come from the
    // same one, because the content type names the boundary that separates the parts of this body.
    const form = new Response(formOf(ticket, content));
    const headers = { "content-type": form.headers.get("content-type") ?? "" };
    const upload = await holdRequest(ticket.upload.url, headers, await form.text(), 1_000_000);

    const later = await bob.json<typeof ticket>("/v1/files", { size_bytes: 1, module: "drive" });

    const board = await ada.json<Board>("/v1/design/boards", { template_id: "blank" });
    const path = `/v1/design/boards/${board.id}`;
    await ada.json(path, { visibility: "workspace" }, "PATCH");
    const open = async (who: typeof ada) =>
      openLive((await who.json<{ url: string }>(`${path}/live/ticket`, {})).url);
    // Ada connects first, so she also gets the join that Bob's connection causes. Reading both
    // messages here makes her next one the first to follow the end of his access.
    const [hers, his] = [await open(ada), await open(bob)];
    expect([await hers.next(), await hers.next()]).toMatchObject([{ type: "hello" }, { type: "join" }]);

    const wish = { instruction: "Make it mine", role: "designer", base_version: board.version };
    const agents = await bob.json<{ agents: { id: string }[] }>("/v1/design/agents");
    // Not awaited, as the reply can't come before `answer` is resolved. The agent's id replaces
    // the role in `wish`.
    const assist = bob.request(`${path}/assist`, { ...wish, role: agents.agents[0]?.id });

    const { id: agent_id } = await hire(ada, "Ash");
    // Two steps show whether the run went on: a task for "second" would exist only if the run had
    // got past "first".
    const step = (id: string) => ({ id, type: "agent", agent_id, title: id, instructions: "Write it." });
    const workflow = await ada.json<{ id: string }>("/v1/run/workflows", {
      name: "Flow",
      definition: { trigger: { kind: "manual" }, steps: [step("first"), step("second")] },
    });
    await ada.json(`/v1/run/workflows/${workflow.id}/publish`, undefined, "POST");
    await bob.json(`/v1/run/workflows/${workflow.id}/runs`, { input: {} });
    // The board's and the workflow's questions are both with the model.
    await vi.waitFor(() => expect(upstream.requests).toHaveLength(2));

    await ada.page("/dashboard/end-access", { person: bob.account.id });
    his.send({ type: "ops", ops: [] });
    answer.resolve();
    // The server may answer or just cut the connection. A cut counts as status 0, so only 204, a
    // finished upload, fails here.
    expect((await upload.finish().catch(() => ({ status: 0 }))).status).not.toBe(204);
    const late = await fetch(later.upload.url, { method: "POST", body: formOf(later, "x") });
    expect(late.status, "an address that was fetched before").toBe(403);
    expect(await his.closed).toBe(4401);
    expect(await hers.next(), "and no edit of his").toMatchObject({ type: "leave" });
    expect([401, 403]).toContain((await assist).status);
    await vi.waitFor(async () => {
      const { runs } = await ada.json<{ runs: object[] }>(`/v1/run/workflow-runs?workflow_id=${workflow.id}`);
      expect(runs).toMatchObject([{ status: "failed" }]);
    });
    // Had the model's answer been applied, the title would be "Bob's".
    expect(await ada.json(path)).toMatchObject({ title: board.title, version: board.version });
    expect(db.all("SELECT title FROM run_tasks")).toEqual([{ title: "first" }]);
    expect(cloud.services.files.find(ticket.file.id), "nothing of his upload is kept").toBeUndefined();
  } finally {
    // Resolving twice does no harm. If a check fails before the first time, this keeps the model's
    // handlers from waiting forever.
    answer.resolve();
    await cloud.close();
    await upstream.close();
  }
});
