/*
 * Shows the first lines of a README as one React element per line, without a full Markdown parser.
 * The text is split once, each line is told whether it stands inside a code fence, and its own
 * shape then decides between gap, code, heading, list item and paragraph. Outside code, the words
 * pass through the link step, which hands web addresses to `openWebLink` instead of letting the
 * page navigate.
 */
import { createElement, type ReactNode } from "react";
import { openWebLink } from "../../services/openWebLink.ts";

const MAX_LINES = 28;

const FENCE = /^\s*(?:```|~~~)/;

/** The beginning of a README, line by line. */
export function ReadmePreview({ readme }: { readme: string }) {
  const lines = readme.split(/\r?\n/, MAX_LINES);
  const isCode = (index: number) => lines.slice(0, index).filter((line) => FENCE.test(line)).length % 2 === 1;
  return (
    <div className="cv-readme selectable">
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines stay where they are
        <ReadmeLine key={index} line={line} isCode={isCode(index)} />
      ))}
    </div>
  );
}

function ReadmeLine({ line, isCode }: { line: string; isCode: boolean }) {
  // Must come before the code test, since a closing fence still counts as inside.
  if (FENCE.test(line)) return <div className="cv-md-gap" />;
  if (isCode) return <p className="cv-md-code">{line}</p>;
  const [, marks, heading = ""] = /^(#{1,6})\s(.*)$/.exec(line) ?? [];
  if (marks) {
    const level = Math.min(marks.length, 3);
    return createElement(`h${level}`, { className: `cv-md-h cv-md-h${level}` }, withLinks(heading));
  }
  const item = /^\s*[-*]\s+(.*)$/.exec(line)?.[1];
  if (item !== undefined) return <p className="cv-md-item">{withLinks(item)}</p>;
  return line.trim() ? <p>{withLinks(line.trim(), plain)}</p> : <div className="cv-md-gap" />;
}

const plain = (text: string) => text.replace(/[`*_]/g, "");

/** A link, or a picture, which may stand in a link's text. */
const LINK = /!\[([^\]]*)\]\([^)]*\)|\[((?:!\[[^\]]*\]\([^)]*\)|[^\]])*)\]\(\s*<?([^)\s>]*)[^)]*\)/g;
const withoutPictures = (text: string) => text.replace(/!\[([^\]]*)\]\([^)]*\)/g, "$1");

/** Links to the web can be followed; of others, and of pictures, the words stay. */
function withLinks(line: string, clean = (text: string) => text): ReactNode[] {
  const parts: ReactNode[] = [];
  let end = 0;
  for (const match of line.matchAll(LINK)) {
    const [whole, picture, text = "", address = ""] = match;
    const label = clean(picture ?? withoutPictures(text));
    parts.push(clean(line.slice(end, match.index)));
    end = match.index + whole.length;
    parts.push(
      /^https?:\/\//i.test(address) && label ? (
        <a
          key={match.index}
          href={address}
          onClick={(event) => {
            event.preventDefault();
            openWebLink(address);
          }}
        >
          {label}
        </a>
      ) : (
        label
      ),
    );
  }
  return [...parts, clean(line.slice(end))];
}
