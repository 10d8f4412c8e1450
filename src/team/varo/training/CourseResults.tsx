/*
 * Loads the results of one course and shows how many people took and passed it, then each person's
 * score and attempts.
 */
import { Tag } from "../../../app/controls/Tag.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { getCourseResults } from "../client.ts";

export function CourseResults({ id }: { id: string }) {
  // The id is part of the key, so the results of two courses are kept apart.
  const { data, error } = useCloudQuery(["varo-results", id], () => getCourseResults(id));
  // An error comes first: it replaces the rows even when data is there.
  if (error) return <SuiteError text={error} />;
  if (!data) return <p className="suite-hint">Loading…</p>;
  return (
    <section className="varo-results" aria-label="Results">
      <p className="suite-hint">
        {data.taken} took it · {data.passed} passed
      </p>
      <ul>
        {data.people.map(({ email, score, attempts, passed }) => (
          <li key={email}>
            <span className="selectable">{email}</span>
            <Tag tone={passed ? "ok" : "fail"}>
              {score}% · {attempts} attempt{attempts === 1 ? "" : "s"}
            </Tag>
          </li>
        ))}
      </ul>
    </section>
  );
}
