import { useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import {
  buyCredits,
  fetchUsagePools,
  setAutoTopup,
  setOnDemand,
  type UsagePools,
} from "../../services/controlPlane/usagePools.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

export interface Usage {
  record: UsagePools | null;
  isLoading: boolean;
  /** A change is being sent; there is one at a time. */
  isBusy: boolean;
  problem: string;
  notice: string;
  load(): Promise<void>;
  toggleOnDemand(): void;
  buy(amountUsd: number): void;
  /** The amounts count when it is switched on. */
  toggleTopup(thresholdUsd: number, amountUsd: number): void;
}

const TOPUP_THRESHOLD_RANGE = { min: 1, max: 500 };
const TOPUP_AMOUNT_RANGE = { min: 10, max: 500 };
type Range = typeof TOPUP_THRESHOLD_RANGE;

const outside = (value: number, { min, max }: Range) => !(value >= min && value <= max);

function topupProblem(threshold: number, amount: number): string {
  const problem = (name: string, { min, max }: Range) => `${name} must be $${min}–$${max}.`;
  if (outside(threshold, TOPUP_THRESHOLD_RANGE)) return problem("Threshold", TOPUP_THRESHOLD_RANGE);
  return outside(amount, TOPUP_AMOUNT_RANGE) ? problem("Top-up amount", TOPUP_AMOUNT_RANGE) : "";
}

/** The account's usage, and the changes that the user can make; the cloud's answer is the new state. */
export function useUsage(): Usage {
  const [record, setRecord] = useState<UsagePools | null>(null);
  const [isLoading, setLoading] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const [notice, setNotice] = useState("");

  const change = async (work: () => Promise<void>) => {
    if (isBusy) return;
    setBusy(true);
    setProblem("");
    setNotice("");
    await work().catch((error: unknown) => setProblem(messageOf(error)));
    setBusy(false);
  };
  return {
    record,
    isLoading,
    isBusy,
    problem,
    notice,
    async load() {
      setLoading(true);
      setProblem("");
      setRecord(await fetchUsagePools());
      setLoading(false);
    },
    toggleOnDemand: () =>
      record && void change(async () => setRecord(await setOnDemand(!record.on_demand_enabled))),
    buy: (amountUsd) =>
      void change(async () => {
        await openExternalUrl(await buyCredits(amountUsd));
        setNotice("Finish checkout in your browser, then refresh.");
      }),
    toggleTopup(threshold, amount) {
      if (!record) return;
      if (record.auto_topup_enabled) {
        void change(async () => setRecord(await setAutoTopup(false)));
        return;
      }
      const refusal = topupProblem(threshold, amount);
      if (refusal) setProblem(refusal);
      else void change(async () => setRecord(await setAutoTopup(true, threshold, amount)));
    },
  };
}
