import { afterAll, expect, vi } from "vitest";
import type { Agent } from "../agent-team/agents.ts";
import type { Task } from "../agent-team/tasks/tasks.ts";
import { RUN } from "./cloudRuns.ts";
import { startTestControlPlane, type TestAccount, type TestControlPlane } from "./testControlPlane.ts";

/**
 * For a whole test file: a control plane with a workspace of these people, whose owner is the first, such as
 * `const { cloud, ada, bob } = await startTeam("Ada", "Bob")`. Ends with the file.
 */
export async function startTeam<Name extends string>(
  ...names: Name[]
): Promise<{ cloud: TestControlPlane } & Record<Lowercase<Name>, TestAccount>> {
  const cloud = await startTestControlPlane();
  afterAll(() => cloud.close());
  const people: Record<string, TestAccount> = {};
  let owner: TestAccount | undefined;
  for (const name of names) {
    const person = await cloud.signUp(name, owner);
    owner ??= person;
    people[name.toLowerCase()] = person;
  }
  return { cloud, ...people } as { cloud: TestControlPlane } & Record<Lowercase<Name>, TestAccount>;
}

/** A member of the team, hired as the application does it. */
export const hire = (who: TestAccount, name: string, terms: object = {}) =>
  who.json<Agent & { spent_this_month_usd: number }>("/v1/run/agents", {
    role_slug: "content-writer",
    name,
    ...terms,
  });

export const handOffTo = (who: TestAccount, agentId: string, title: string, instructions = "Write it.") =>
  who.json<Task>(`/v1/run/agents/${agentId}/tasks`, { title, instructions });

export const listTasksOf = async (who: TestAccount, query = "") =>
  (await who.json<{ tasks: Task[] }>(`/v1/run/tasks${query}`)).tasks;

/** The task once it stands there. */
export const taskWith = (who: TestAccount, id: string, status: Task["status"]) =>
  vi.waitFor(
    async () => {
      const task = (await listTasksOf(who)).find((one) => one.id === id);
      expect(task).toMatchObject({ status });
      return task as Task;
    },
    { ...RUN, interval: 20 },
  );

/** A step of a workflow that leads to one of two others. */
export const branch = (
  id: string,
  condition: { source: string; op: string; value?: string },
  to: [string, string],
) => ({
  id,
  type: "condition",
  ...condition,
  // biome-ignore lint/suspicious/noThenProperty: the form of stored workflows
  then: to[0],
  else: to[1],
});
