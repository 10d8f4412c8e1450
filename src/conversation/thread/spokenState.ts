import type { AgentSession } from "../../agents/types.ts";
import { plainText } from "../../lib/format/plainText.ts";
import type { RequestCard } from "../rows/types.ts";
import type { ThreadModel } from "./threadModel.ts";

const subjectOf = (card: RequestCard): string =>
  card.kind === "confirm" ? [card.title, card.command].filter(Boolean).join(" ") : "";

/** What somebody who doesn't see the thread has to know of it: what the agent does, asks, and has come to. */
export function spokenState({ status }: AgentSession, model: ThreadModel): string {
  const last = model.turns.at(-1)?.digest;
  if (model.running) {
    const subject = model.request ? subjectOf(model.request) : "";
    return [model.liveLabel || "Working", subject].filter(Boolean).join(": ");
  }
  if (status === "failed") return last?.failed ?? "";
  if (status !== "completed") return "";
  return model.completed ? `Completed. ${plainText(last?.final ?? "")}` : "Stopped";
}
