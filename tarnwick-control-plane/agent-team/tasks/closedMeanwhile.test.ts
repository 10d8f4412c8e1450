import { expect, test } from "vitest";
import { updateWith } from "../../testing/drive.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import { handOffTo, hire, taskWith } from "../../testing/team.ts";
import { startTestControlPlane } from "../../testing/testControlPlane.ts";

test("what is closed while an agent writes isn't told in its work", async () => {
  const asked = Promise.withResolvers<void>();
  const closed = Promise.withResolvers<void>();
  const models = await startModelServer(
    async ({ body: { messages } }, reply) => {
      const isTold = JSON.stringify(messages).includes("zebra");
      if (isTold) {
        asked.resolve();
        await closed.promise;
      }
      streamText(reply, isTold ? "It is zebra." : "I don't know.");
    },
    [{ id: "model" }],
  );
  const cloud = await startTestControlPlane({ models: { url: models.url } });
  try {
    const ada = await cloud.signUp("Ada");
    const bob = await cloud.signUp("Bob", ada);
    const document = await ada.json("/v1/docs", { title: "Launch", visibility: "workspace" });
    await ada.json(`/v1/docs/${document.id}/updates`, { update: updateWith("The launch word is zebra") });
    const task = await handOffTo(bob, (await hire(ada, "Walt")).id, "Launch", "Write the launch word.");
    // Deleting the share any earlier could keep the passage out of the first question, and nothing
    // would be tested.
    await asked.promise;
    await ada.json(`/v1/drive/shares/${document.id}.workspace`, undefined, "DELETE");
    closed.resolve();
    expect(await taskWith(bob, task.id, "done")).toMatchObject({ result: "I don't know." });
  } finally {
    await Promise.all([cloud.close(), models.close()]);
  }
});
