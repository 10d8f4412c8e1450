/** The import that this window has started. It goes on while the user looks at other pages. */
import { createState } from "../../../lib/createState.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { wait } from "../../../lib/wait.ts";
import { CloudError } from "../../../services/controlPlane/client.ts";
import { uploadFile, waitForFileScan } from "../../../services/controlPlane/files.ts";
import { listSlackImports, type SlackImportJob, startSlackImport } from "../client.ts";

const CHECK_MS = 3000;
const MOST_CHECKS = 600;

export const slackImport = createState({ status: "", isRunning: false });
const show = (status: string) => slackImport.set({ status });

/** Nobody needs to read twice how an import ended. */
export function putAwayOutcome(): void {
  if (!slackImport.get().isRunning) show("");
}

async function attempt(status: string, work: () => Promise<void>): Promise<void> {
  if (slackImport.get().isRunning) return;
  slackImport.set({ status, isRunning: true });
  try {
    await work();
  } catch (error) {
    show(messageOf(error));
  } finally {
    slackImport.set({ isRunning: false });
  }
}

/** New channels arrive by themselves, each when it is complete. */
export const importFromSlack = (file: File): Promise<void> =>
  attempt("Uploading…", async () => {
    // Whoever may not import learns it before a long upload.
    await listSlackImports();
    const { id } = await uploadFile(file, { module: "spaces" });
    show("Checking the file…");
    if ((await waitForFileScan(id)).status !== "clean") {
      throw new Error("The file didn't pass the malware scan.");
    }
    const job = await startSlackImport(id);
    show("Importing…");
    await untilImported(job.id);
  });

/** One that goes on since before the window was loaded anew. */
export const followImport = (id: string): Promise<void> => attempt("Importing…", () => untilImported(id));

async function untilImported(id: string): Promise<void> {
  for (let check = 0; check < MOST_CHECKS; check++) {
    await wait(CHECK_MS);
    const jobs = await listSlackImports().catch((error: unknown) => {
      // The import outlasts an outage, which says nothing about it.
      if (error instanceof CloudError && error.status < 500) throw error;
      return [];
    });
    const job = jobs.find((other) => other.id === id);
    if (job?.status === "failed") throw new Error(job.error || "The import failed.");
    if (job?.status === "done") return show(summary(job));
  }
}

function summary({ stats }: SlackImportJob): string {
  const { messages, channels, matched_people, unconfirmed_people = 0 } = stats;
  const imported = `Imported ${messages} messages into ${channels} new channels; ${matched_people} people matched by email.`;
  if (unconfirmed_people === 0) return imported;
  return `${imported} ${unconfirmed_people} more would match: confirm their addresses on your account page, then import the file again.`;
}
