/*
 * Settles which reading of a file is right, by an earlier answer for the same source or else by
 * asking. The answer is stored under the source's id.
 */
import { chooseAction } from "../../../app/notices/notices.ts";
import { createLocalStore } from "../../../services/localStore.ts";
import type { Reading } from "./readTable.ts";

/** By the source's id: its next file comes from the same program. */
const chosen = createLocalStore<Record<string, readonly string[]>>({
  key: "tarnwick.data.encodings",
  // Spreading null gives {}, so a store with nothing in it reads as no answers.
  read: (stored) => ({ ...(stored as Record<string, readonly string[]> | null) }),
});
const MOST_SHOWN = 5;

export const chooseReading =
  (sourceId: string) =>
  async (readings: readonly Reading[]): Promise<Reading | undefined> => {
    const last = chosen.get()[sourceId] ?? [];
    // Only a single match settles it. If windows-1252 and windows-1254 are both remembered but now
    // read differently, two match and the question is asked again.
    const [known, another] = readings.filter(({ encodings }) => encodings.some((one) => last.includes(one)));
    if (known && !another) return known;
    const reading = await chooseAction({
      title: "Which of these is written correctly?",
      message:
        "The file isn't in UTF-8 and can be read in several ways. The answer counts for this source's next files too.",
      choices: readings
        .slice(0, MOST_SHOWN)
        .map((value) => ({ value, label: value.sample }))
        .toReversed(),
      cancelLabel: "None",
    });
    // Nothing is remembered when none was right, so the next file asks afresh.
    if (!reading) return undefined;
    chosen.set((all) => ({ ...all, [sourceId]: reading.encodings }));
    return reading;
  };
