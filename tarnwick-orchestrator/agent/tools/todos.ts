/*
 * Keeps the model's task list in the history, shows it to the user through events and answers with
 * a count.
 */
import { z } from "zod";
import { defineTool } from "../tool.ts";

export const todosTool = defineTool({
  name: "todos",
  access: "read",
  hasOwnView: true,
  description:
    "Shows the user your plan as a list and keeps it current. Send the whole list each time. Use it for work of three steps or more; mark one item in_progress and each item completed as soon as it is.",
  parameters: z.object({
    items: z
      .array(
        z.object({
          title: z.string().min(1),
          status: z.enum(["pending", "in_progress", "completed", "failed"]),
        }),
      )
      .min(1),
  }),
  async run({ items }, { emit, history }) {
    history.setTasks(items);
    // Until an item is completed or failed the list still counts as a plan, so this event can come
    // more than once, for instance when the first item goes from pending to in_progress.
    if (items.every((item) => item.status === "pending" || item.status === "in_progress")) {
      emit("plan", { steps: items.map((item) => item.title) });
    }
    const done = items.filter((item) => item.status === "completed").length;
    // Only the first item in progress is named; without one, `current` is left out of the event.
    const current = items.find((item) => item.status === "in_progress")?.title;
    emit("todos", { items, done, total: items.length, ...(current && { current }) });
    return `${done} of ${items.length} done.`;
  },
});
