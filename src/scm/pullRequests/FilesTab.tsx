/*
 * Shows a pull request's changed files as a list of buttons beside the diff of one of them. Only
 * the chosen path is state; the file itself is looked up in the current `pullRequest` at each
 * render, so a reload brings fresh lines and comments without a new choice. The diff is keyed by
 * path, so choosing another file mounts a new `PullRequestFileDiff` and drops the open forms of
 * the earlier one.
 */
import { useState } from "react";
import { LineCount } from "../../conversation/steps/LineCount.tsx";
import type { LoadedPullRequest } from "./loadPullRequest.ts";
import { PullRequestFileDiff } from "./PullRequestFileDiff.tsx";
import type { Review } from "./useReview.ts";

interface FilesTabProps {
  pullRequest: LoadedPullRequest;
  review: Review;
  busy: boolean;
}

export function FilesTab({ pullRequest, review, busy }: FilesTabProps) {
  const { detail, files, reviewComments } = pullRequest;
  const [path, setPath] = useState(files[0]?.path);
  // A path that is gone after a reload falls back to the first file, so `file` is undefined only
  // when `files` is empty.
  const file = files.find((other) => other.path === path) ?? files[0];
  const commentsOn = (name: string) => reviewComments.filter((comment) => comment.path === name);
  if (!file) return <p>No file selected.</p>;
  return (
    <div className="prs-split">
      <div className="prs-files">
        {files.map(({ path: name, additions, deletions }) => {
          // Replies count too: one comment with two answers gives 3.
          const count = commentsOn(name).length;
          return (
            <button
              key={name}
              type="button"
              className="prs-file"
              aria-current={name === file.path || undefined}
              data-tip={name}
              onClick={() => setPath(name)}
            >
              <span className="prs-file-name">{name}</span>
              {count > 0 && (
                <span className="prs-mark" data-tip={`${count} review comment${count === 1 ? "" : "s"}`}>
                  ◆
                </span>
              )}
              <LineCount add={additions} del={deletions} />
            </button>
          );
        })}
        {files.length < detail.changedFiles && (
          <p>
            GitHub tells {files.length} of {detail.changedFiles} files.
          </p>
        )}
      </div>
      <PullRequestFileDiff
        key={file.path}
        file={file}
        commit={detail.headCommit}
        comments={commentsOn(file.path)}
        review={review}
        busy={busy}
      />
    </div>
  );
}
