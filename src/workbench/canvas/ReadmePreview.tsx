import { createElement } from "react";

const MAX_LINES = 28;

/** The beginning of a README, line by line. */
export const ReadmePreview = ({ readme }: { readme: string }) => (
  <div className="cv-readme selectable">
    {readme.split(/\r?\n/, MAX_LINES).map((line, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the lines stay where they are
      <ReadmeLine key={index} line={line} />
    ))}
  </div>
);

function ReadmeLine({ line }: { line: string }) {
  const [, marks, heading] = /^(#{1,6})\s(.*)$/.exec(line) ?? [];
  if (marks) {
    const level = Math.min(marks.length, 3);
    return createElement(`h${level}`, { className: `cv-md-h cv-md-h${level}` }, heading);
  }
  const item = /^\s*[-*]\s+(.*)$/.exec(line)?.[1];
  if (item !== undefined) return <p className="cv-md-item">{item}</p>;
  const text = line.replace(/[`*_]/g, "").trim();
  return text ? <p>{text}</p> : <div className="cv-md-gap" />;
}
