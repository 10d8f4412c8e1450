import { askTexts } from "../../app/notices/notices.ts";
import { type NewProcess, SCHEDULES } from "../../lib/manage/ops.ts";
import { splitStepLines } from "./texts.ts";

/** Null when the user gives no name or no steps. */
export async function askProcess(): Promise<NewProcess | null> {
  const answers = await askTexts("New process", [
    { label: "Process name (e.g. Month-end close)" },
    { label: "Steps, one per line or separated by ';'", isLong: true },
    { label: "SLA in hours (blank for none)", isOptional: true },
    { label: "Repeat", choices: SCHEDULES },
  ]);
  if (!answers) return null;
  const [name = "", list = "", sla, repeat] = answers;
  const steps = splitStepLines(list.replaceAll(";", "\n"));
  if (steps.length === 0) return null;
  const hours = Number(sla);
  return {
    name,
    steps,
    sla_hours: hours > 0 ? hours : null,
    schedule: SCHEDULES.find((schedule) => schedule === repeat) ?? "none",
  };
}
