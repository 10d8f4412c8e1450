/** Whether the cloud can make runs yet; until then nothing leads to them. */
export const ARE_CLOUD_RUNS_OFFERED = false as boolean;
