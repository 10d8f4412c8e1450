/*
 * Holds the account's usage record and sends the user's changes to the control plane. Loading and
 * changing both end in `setRecord`, so what is shown is what the service answered and not a guess
 * made beforehand. Changes go through one `useAction`, which supplies the busy flag and the
 * problem.
 */
import { useState } from "react";
import { useAction } from "../../app/useAction.ts";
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

/**
 * Written as a negation so that NaN, which fails every comparison, counts as outside.
 */
const outside = (value: number, { min, max }: Range) => !(value >= min && value <= max);

/**
 * Empty when both amounts are fine. The threshold is looked at first: 0 and 5 give only "Threshold
 * must be $1–$500."
 */
function topupProblem(threshold: number, amount: number): string {
  const problem = (name: string, { min, max }: Range) => `${name} must be $${min}–$${max}.`;
  if (outside(threshold, TOPUP_THRESHOLD_RANGE)) return problem("Threshold", TOPUP_THRESHOLD_RANGE);
  return outside(amount, TOPUP_AMOUNT_RANGE) ? problem("Top-up amount", TOPUP_AMOUNT_RANGE) : "";
}

/** The account's usage, and the changes that the user can make; the cloud's answer is the new state. */
export function useUsage(): Usage {
  const [record, setRecord] = useState<UsagePools | null>(null);
  const [isLoading, setLoading] = useState(false);
  const { busy: isBusy, error, run, forget } = useAction();
  const [notice, setNotice] = useState("");

  // Clears the notice first, so that an earlier purchase's message doesn't stand beside the
  // outcome of this change.
  const change = (work: () => Promise<void>) =>
    run(async () => {
      setNotice("");
      await work();
    });
  return {
    record,
    isLoading,
    isBusy,
    problem: error ?? "",
    notice,
    async load() {
      setLoading(true);
      forget();
      setRecord(await fetchUsagePools());
      setLoading(false);
    },
    toggleOnDemand: () =>
      record && void change(async () => setRecord(await setOnDemand(!record.on_demand_enabled))),
    // The purchase is finished in the browser, so there is no new record to set here; the notice
    // asks for a refresh instead.
    buy: (amountUsd) =>
      void change(async () => {
        await openExternalUrl(await buyCredits(amountUsd));
        setNotice("Finish checkout in your browser, then refresh.");
      }),
    toggleTopup(threshold, amount) {
      if (!record) return;
      // The record decides the direction. Switching off ignores both amounts, so unusable ones
      // can't hinder it.
      if (record.auto_topup_enabled) {
        void change(async () => setRecord(await setAutoTopup(false)));
        return;
      }
      void change(async () => {
        // Checked within the action, so that a refusal is thrown and takes the same way as a
        // failure of the service.
        const refusal = topupProblem(threshold, amount);
        if (refusal) throw new Error(refusal);
        setRecord(await setAutoTopup(true, threshold, amount));
      });
    },
  };
}
