/*
 * Splits a commit's text at the first file header, then shows the message as it stands and each
 * file as a diff table. Only part of a long file list is rendered at first, with a marker after it
 * while files are left.
 */
import { useMemo } from "react";
import { DiffTable } from "../../app/diff/DiffTable.tsx";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { LineCount } from "../../conversation/steps/LineCount.tsx";
import { parseUnifiedDiff } from "../../services/git/unifiedDiff.ts";

/** What `git show` says of a commit: its message, then the files. */
export function CommitText({ text }: { text: string }) {
  const { message, files } = useMemo(() => {
    // With the m flag, ^ matches at the start of each line, so a header quoted in an indented
    // message doesn't end the message early.
    const start = text.search(/^diff --(?:git|cc|combined) /m);
    // Merges can print "diff --cc" or "diff --combined", with a column of signs for each parent.
    // Such text is shown whole rather than parsed.
    const isPlain = text.startsWith("diff --git", start);
    return start === -1 || !isPlain
      ? { message: text, files: [] }
      : { message: text.slice(0, start), files: parseUnifiedDiff(text.slice(start)) };
  }, [text]);
  const [count, end] = useGrowingCount(files.length, 20);
  return (
    <div className="history-text selectable">
      <pre>{message.trimEnd()}</pre>
      {files.slice(0, count).map(({ path, oldPath, additions, deletions, binary, lines }) => (
        <section key={`${oldPath} ${path}`} aria-label={path}>
          <h3>
            {path === oldPath ? path : `${oldPath} → ${path}`}
            <LineCount add={additions} del={deletions} />
          </h3>
          {lines.length > 0 && <DiffTable path={path} lines={lines} />}
          {binary && <p>Binary file — not shown.</p>}
        </section>
      ))}
      {count < files.length && <div ref={end}>…</div>}
    </div>
  );
}
