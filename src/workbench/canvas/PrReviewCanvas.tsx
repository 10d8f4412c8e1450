/*
 * Turns the uncommitted diff into a list of files scored for risk and grouped by category. The
 * diff is parsed, each file gets its category, flags and score, and the sorted items are then
 * split into sections that keep this order. PrReviewCanvas owns the sets of expanded and reviewed
 * paths, while sections and rows only report clicks back to it. The totals are computed from the
 * same items.
 */
import { useMemo, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { DiffTable } from "../../app/diff/DiffTable.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import {
  CHANGE_CATEGORY_INFO,
  CHANGE_CATEGORY_ORDER,
  type ChangeCategory,
  classifyChangedFile,
} from "../../lib/changeCategory.ts";
import { getHeadDiff } from "../../services/git/diff.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { type DiffFile, parseUnifiedDiff } from "../../services/git/unifiedDiff.ts";
import { CanvasFrame, CanvasNotice } from "./CanvasFrame.tsx";
import { languageBadge } from "./codeSurvey/languageBadge.ts";
import {
  flagRiskyLines,
  RISK_LEVEL_INFO,
  type RiskFlag,
  type RiskLevel,
  riskLevel,
  riskScore,
} from "./codeSurvey/risks.ts";
import { hue } from "./hue.ts";
import { useAnalysis } from "./useAnalysis.ts";
import "./prReviewCanvas.css";

/**
 * A parsed file with everything derived from it, computed once per analysis so that rendering only
 * reads it.
 */
interface ReviewItem {
  file: DiffFile;
  category: ChangeCategory;
  flags: RiskFlag[];
  score: number;
  risk: RiskLevel;
}

/**
 * The order matters: the score needs the category and the number of flags, and the risk level
 * needs the score.
 */
function reviewItem(file: DiffFile): ReviewItem {
  const category = classifyChangedFile(file.path);
  const flags = flagRiskyLines(file);
  const score = riskScore(file, category, flags.length);
  return { file, category, flags, score, risk: riskLevel(score) };
}

async function reviewChanges(root: string) {
  // Only the branch name comes from the status, so its failure is swallowed and leaves the name
  // empty. A failing diff rejects the whole analysis.
  const [diff, status] = await Promise.all([getHeadDiff(root), getGitStatus(root).catch(() => null)]);
  const items = parseUnifiedDiff(diff).map(reviewItem);
  // Highest score first. The sort is stable, so files with equal scores stay in the order of the
  // diff; it works in place on the array that map has just made.
  return { branch: status?.branch ?? "", items: items.sort((a, b) => b.score - a.score) };
}

/** The set with the value in it or, when it was there, without it. */
function toggled<T>(set: ReadonlySet<T>, value: T): ReadonlySet<T> {
  const next = new Set(set);
  // Set.delete returns true when the value was there, so removal and test are one step. The copy
  // is needed because React skips an update that hands back the same set.
  if (!next.delete(value)) next.add(value);
  return next;
}

/** The changes since the last commit, in the order in which they deserve a look. */
export function PrReviewCanvas() {
  const analysis = useAnalysis(reviewChanges, "Failed to load diff");
  // Both sets hold paths rather than items and live above the frame, so running the review again,
  // which makes new items, doesn't empty them.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [reviewed, setReviewed] = useState<ReadonlySet<string>>(new Set());
  return (
    <CanvasFrame
      icon="git-pull-request"
      title="PR Review"
      detail={analysis.model?.branch}
      again={{ label: "Re-run", tip: "Re-run review" }}
      progress="Analyzing working-tree diff…"
      analysis={analysis}
    >
      {({ items }) =>
        items.length === 0 ? (
          <CanvasNotice icon="circle-check">No uncommitted changes to review.</CanvasNotice>
        ) : (
          <div className="cv-body">
            <Totals items={items} reviewed={reviewed} />
            {CHANGE_CATEGORY_ORDER.map((category) => (
              <Section
                key={category}
                category={category}
                items={items.filter((item) => item.category === category)}
                expanded={expanded}
                reviewed={reviewed}
                onExpand={(path) => setExpanded((paths) => toggled(paths, path))}
                onReview={(path) => setReviewed((paths) => toggled(paths, path))}
              />
            ))}
          </div>
        )
      }
    </CanvasFrame>
  );
}

/**
 * Reviewed files are counted among the current items rather than by the size of the set, which may
 * hold paths that have left the diff.
 */
function Totals({ items, reviewed }: { items: readonly ReviewItem[]; reviewed: ReadonlySet<string> }) {
  const total = useMemo(() => {
    // Adds up one number per item. For the high-risk count the comparison becomes 1 or 0.
    const sum = (count: (item: ReviewItem) => number) => items.reduce((all, item) => all + count(item), 0);
    return {
      additions: sum(({ file }) => file.additions),
      deletions: sum(({ file }) => file.deletions),
      flags: sum(({ flags }) => flags.length),
      high: sum(({ risk }) => Number(risk === "high")),
    };
  }, [items]);
  return (
    <p className="cv-totals">
      <span>
        <strong>{items.length}</strong> files
      </span>
      <span className="cv-added">+{total.additions}</span>
      <span className="cv-removed">−{total.deletions}</span>
      <span>
        <Icon name="circle-alert" size={13} /> {total.flags} flags
      </span>
      <span>{total.high} high-risk</span>
      <span>
        {items.filter(({ file }) => reviewed.has(file.path)).length}/{items.length} reviewed
      </span>
    </p>
  );
}

interface SectionProps {
  category: ChangeCategory;
  items: readonly ReviewItem[];
  expanded: ReadonlySet<string>;
  reviewed: ReadonlySet<string>;
  onExpand(path: string): void;
  onReview(path: string): void;
}

/**
 * Both the first portion of a section and the size of each further one, which limits how many rows
 * are rendered together.
 */
const SHOWN_AT_ONCE = 200;

function Section({ category, items, expanded, reviewed, onExpand, onReview }: SectionProps) {
  // Each section counts for itself. With 450 files it shows 200 with 250 left, then 400 with 50
  // left, and then the button disappears.
  const [shown, setShown] = useState(SHOWN_AT_ONCE);
  // Must stay after useState: hooks have to run in the same order at each render, and a section
  // can become empty or filled when the review is run again.
  if (items.length === 0) return null;
  const { label, hint, color } = CHANGE_CATEGORY_INFO[category];
  return (
    <section className="cv-section" style={hue(color)}>
      <h3>
        <i className="cv-dot" />
        {label}
        <span className="cv-count">{items.length}</span>
        <small>{hint}</small>
      </h3>
      {items.slice(0, shown).map((item) => (
        <FileRow
          key={item.file.path}
          item={item}
          isExpanded={expanded.has(item.file.path)}
          isReviewed={reviewed.has(item.file.path)}
          onExpand={() => onExpand(item.file.path)}
          onReview={() => onReview(item.file.path)}
        />
      ))}
      {items.length > shown && (
        <Button variant="quiet" onClick={() => setShown(shown + SHOWN_AT_ONCE)}>
          Show more ({items.length - shown} left)
        </Button>
      )}
    </section>
  );
}

interface FileRowProps {
  item: ReviewItem;
  isExpanded: boolean;
  isReviewed: boolean;
  onExpand(): void;
  onReview(): void;
}

/**
 * Characters of a flagged line that are shown in the row; the tooltip carries the full text.
 */
const SHOWN_FLAG_TEXT = 80;

/**
 * Has no state of its own, as both marks come from the sets above. The flags and the DiffTable are
 * rendered only while the row is expanded, so a long list of closed rows doesn't build its diffs.
 */
function FileRow({ item, isExpanded, isReviewed, onExpand, onReview }: FileRowProps) {
  const { file, flags, risk } = item;
  const badge = languageBadge(file.path);
  // Names what a click will do and serves as the tooltip. The spoken label stays "Reviewed",
  // because aria-pressed already tells the state.
  const reviewLabel = isReviewed ? "Mark unreviewed" : "Mark reviewed";
  return (
    <div className={`cv-file ${isReviewed ? "is-done" : ""}`}>
      <div className="cv-file-row">
        <button type="button" className="cv-file-open" aria-expanded={isExpanded} onClick={onExpand}>
          <Icon name={isExpanded ? "chevron-down" : "chevron-right"} size={13} />
          <span className="cv-lang" style={hue(badge.color)} data-tip={badge.label}>
            {badge.label}
          </span>
          <span className="cv-path" data-tip={file.path}>
            <bdi>{file.path}</bdi>
          </span>
          {flags.length > 0 && (
            <span className="cv-flags" data-tip="Auto-flagged lines">
              <Icon name="circle-alert" size={12} /> {flags.length}
            </span>
          )}
          <span className="cv-added">+{file.additions}</span>
          <span className="cv-removed">−{file.deletions}</span>
          <span className="cv-risk" style={hue(RISK_LEVEL_INFO[risk].color)}>
            {RISK_LEVEL_INFO[risk].label}
          </span>
        </button>
        <button
          type="button"
          className={`cv-check ${isReviewed ? "is-on" : ""}`}
          aria-pressed={isReviewed}
          aria-label="Reviewed"
          data-tip={reviewLabel}
          onClick={onReview}
        >
          <Icon name="circle-check" size={15} />
        </button>
      </div>
      {isExpanded && (
        <div className="cv-file-body">
          {flags.map(({ line, text, why }) => (
            <p key={`${line} ${text}`} className="cv-flag">
              <Icon name="circle-alert" size={12} /> {why}
              <code data-tip={text}>{text.slice(0, SHOWN_FLAG_TEXT)}</code>
            </p>
          ))}
          {file.lines.length > 0 && <DiffTable path={file.path} lines={file.lines} />}
        </div>
      )}
    </div>
  );
}
