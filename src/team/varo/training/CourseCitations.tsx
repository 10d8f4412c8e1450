import type { VaroCourse } from "../../../lib/varo/records.ts";

interface CourseCitationsProps {
  numbers: readonly number[];
  course: VaroCourse;
}

/** Names the documents that a lesson or an explanation comes from. */
export function CourseCitations({ numbers, course }: CourseCitationsProps) {
  if (numbers.length === 0) return null;
  const titles = numbers.map((n) => course.sources.find((source) => source.n === n)?.title ?? `[${n}]`);
  return <small className="suite-hint"> Source: {titles.join(", ")}</small>;
}
