import type { KnowledgeHit } from "../records/chatRecord.ts";
import "./chatSources.css";

/** The passages that an answer was given, under the numbers by which it cites them. */
export function ChatSourcesList({ sources }: { sources: readonly KnowledgeHit[] }) {
  if (sources.length === 0) return null;
  return (
    <ol className="chat-sources" aria-label="Sources">
      {sources.map(({ n, title, stack, url }) => (
        <li key={n}>
          <strong>
            {n}. {title}
          </strong>
          <span>
            {stack}
            {url && ` · ${url}`}
          </span>
        </li>
      ))}
    </ol>
  );
}
