import { useEffect } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { useAction } from "../../app/useAction.ts";
import { type CloudQuery, useCloudQuery } from "../../app/useCloudQuery.ts";
import { messageOf } from "../../lib/messageOf.ts";

/** What every part of the page is given. */
export interface CloudSectionProps {
  /** Shown at the top of the page, where it stays. */
  onError(text: string): void;
}

export interface EnvironmentSectionProps extends CloudSectionProps {
  /** Loads the environments again. */
  onChanged(): Promise<void>;
}

/** A question whose failure goes to the top of the page. */
export function useReportedQuery<T>(
  onError: CloudSectionProps["onError"],
  ...question: Parameters<typeof useCloudQuery<T>>
): CloudQuery<T> {
  const query = useCloudQuery(...question);
  const { error } = query;
  const report = useLatest(onError);
  useEffect(() => {
    if (error) report.current(`Error: ${error}`);
  }, [error, report]);
  return query;
}

/** Runs one action at a time; what fails goes to the top of the page. Answers whether it worked. */
export function useAttempt<Name extends string>(onError: CloudSectionProps["onError"]) {
  const { doing, run } = useAction();
  const report = useLatest(onError);
  const attempt = (name: Name, work: () => Promise<unknown>): Promise<boolean> =>
    run(
      () =>
        work().catch((error: unknown) => {
          report.current(`Error: ${messageOf(error)}`);
          throw error;
        }),
      name,
    );
  return { running: doing as Name | null, attempt };
}
