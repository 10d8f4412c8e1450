import { askText } from "../../app/controls/askText.ts";
import { type NewProcess, SCHEDULES } from "../../lib/manage/ops.ts";
import { splitStepLines } from "./texts.ts";

/** Null when the user gives no name or no steps. */
export async function askProcess(): Promise<NewProcess | null> {
  const name = await askText("Process name (e.g. Month-end close)");
  if (!name) return null;
  const list = (await askText("Steps, one per line or separated by ';'")) ?? "";
  const steps = splitStepLines(list.replaceAll(";", "\n"));
  if (steps.length === 0) return null;
  const hours = Number(await askText("SLA in hours (blank for none)"));
  const repeat = await askText("Repeat: none, daily, weekly or monthly", "none");
  return {
    name,
    steps,
    sla_hours: hours > 0 ? hours : null,
    schedule: SCHEDULES.find((schedule) => schedule === repeat) ?? "none",
  };
}
