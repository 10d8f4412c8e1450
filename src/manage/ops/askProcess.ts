/*
 * Asks for the name, steps, SLA and schedule of a new process, checks the SLA and hands the
 * finished process to the caller's `send`.
 */
import { askTexts } from "../../app/notices/notices.ts";
import { readNumber } from "../../lib/format/readNumber.ts";
import { type NewProcess, SCHEDULES } from "../../lib/manage/ops.ts";
import { splitStepLines } from "./texts.ts";

export const askProcess = (send: (process: NewProcess) => Promise<unknown>) =>
  askTexts(
    "New process",
    [
      { label: "Process name (e.g. Month-end close)" },
      { label: "Steps, one per line or separated by ';'", isLong: true },
      { label: "SLA in hours (blank for none)", isOptional: true },
      { label: "Repeat", choices: SCHEDULES },
    ],
    {
      of: "new process",
      // The texts come in the order of the fields above, so the two lists must change together.
      async send([name = "", list = "", sla = "", repeat]) {
        // Blank means no SLA and gives null. A text that can't be read as a number becomes 0,
        // which the next line refuses together with zero and negative numbers.
        const hours = sla ? (readNumber(sla) ?? 0) : null;
        if (hours !== null && hours <= 0) throw new Error("Write the SLA in hours as a number, such as 72.");
        await send({
          name,
          steps: splitStepLines(list.replaceAll(";", "\n")),
          sla_hours: hours,
          schedule: SCHEDULES.find((schedule) => schedule === repeat) ?? "none",
        });
      },
    },
  );
