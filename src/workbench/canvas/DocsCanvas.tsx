/*
 * Builds a documentation page from the folder's file list, its README and a limited number of
 * source files. The paths are listed first, since both the README and the sources are picked from
 * them; then the two reads run side by side and surveyDocs makes the model. DocsBody shows it and
 * keeps the module chosen in the contents, whose exported names fill the last card.
 */
import { type ReactNode, useState } from "react";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import { classifyChangedFile } from "../../lib/changeCategory.ts";
import { baseName } from "../../lib/paths.ts";
import { readFile, readFiles } from "../../services/orchestrator/index.ts";
import { listOwnFiles, MAX_LISTED_FILES } from "../../services/workspace/index.ts";
import { CanvasFrame } from "./CanvasFrame.tsx";
import { type DocsModel, type LanguageCount, type ModuleDocs, surveyDocs } from "./codeSurvey/docs.ts";
import { inTurns } from "./codeSurvey/modules.ts";
import { hue } from "./hue.ts";
import { ReadmePreview } from "./ReadmePreview.tsx";
import { useAnalysis } from "./useAnalysis.ts";
import "./docsCanvas.css";

/**
 * Accepts README, readme.md, readme.mdx and Readme.txt, but not README.de.md, since just one known
 * ending may follow.
 */
const README_PATTERN = /^readme(?:\.(?:mdx?|txt))?$/i;
const DOC_SOURCE_PATTERN = /\.(?:tsx?|jsx?|mjs|py)$/i;
/**
 * Bounds how many sources are read for the exported names; the survey still receives all the
 * listed paths.
 */
const DOC_FILE_LIMIT = 400;

async function buildDocsModel(root: string): Promise<DocsModel> {
  const paths = await listOwnFiles(root);
  // The first match in listing order wins, at whatever depth it lies. Without one the path is
  // undefined and nothing is read.
  const readmePath = paths.find((path) => README_PATTERN.test(baseName(path)));
  const candidates = paths.filter(
    (path) => DOC_SOURCE_PATTERN.test(path) && classifyChangedFile(path) === "core",
  );
  // A README that can't be read becomes null and later an empty text, so the page still appears. A
  // rejected readFiles has no such fallback and fails the analysis. The candidates pass through
  // inTurns before the cut, so its order decides which 400 are read.
  const [readme, sources] = await Promise.all([
    readmePath ? readFile(readmePath, root).catch(() => null) : null,
    readFiles(inTurns(candidates).slice(0, DOC_FILE_LIMIT), root),
  ]);
  return surveyDocs(paths, readme?.content ?? "", sources);
}

/** What the open folder is, from its README, its languages and the names that its modules export. */
export function DocsCanvas() {
  const analysis = useAnalysis(buildDocsModel, "Failed");
  return (
    <CanvasFrame
      icon="book"
      title="Docs Canvas"
      again={{ label: "Refresh", tip: "Regenerate" }}
      progress="Generating documentation…"
      analysis={analysis}
    >
      {(model) => <DocsBody {...model} />}
    </CanvasFrame>
  );
}

/**
 * When totalFiles reaches MAX_LISTED_FILES the title says "first", because the listing may have
 * stopped there.
 */
function DocsBody({ readme, langMix, totalFiles, modules }: DocsModel) {
  // With no modules this is undefined, and the card with the exported names is left out. The
  // contents mark the selection by comparing objects, not names.
  const [selected, setSelected] = useState(modules[0]);
  return (
    <div className="cv-docs">
      <div className="cv-docs-main">
        <Card icon="files" title="Overview">
          {readme.trim() ? (
            <ReadmePreview readme={readme} />
          ) : (
            <p className="cv-muted">No README found — showing the module map below.</p>
          )}
        </Card>
        <Card
          icon="braces"
          title={`Language mix · ${totalFiles < MAX_LISTED_FILES ? "" : "first "}${totalFiles} ${totalFiles === 1 ? "file" : "files"}`}
        >
          <LanguageBars languages={langMix} />
        </Card>
        {selected && (
          <Card icon="folder" title={`${selected.name} · API surface`}>
            <ApiSurface api={selected.api} />
          </Card>
        )}
      </div>
      <nav className="cv-contents" aria-label="Contents">
        <h3>Contents</h3>
        {modules.map((module) => (
          <button
            key={module.name}
            type="button"
            className={module === selected ? "is-on" : ""}
            aria-current={module === selected}
            data-tip={module.name}
            onClick={() => setSelected(module)}
          >
            <Icon name="folder" size={13} />
            <span className="cv-contents-name">{module.name}</span>
            <small>{module.files}</small>
          </button>
        ))}
      </nav>
    </div>
  );
}

const Card = ({ icon, title, children }: { icon: IconName; title: string; children: ReactNode }) => (
  <section className="cv-card">
    <h3>
      <Icon name={icon} size={14} />
      {title}
    </h3>
    {children}
  </section>
);

function LanguageBars({ languages }: { languages: readonly LanguageCount[] }) {
  // Bars are relative to the most frequent language, not to the total: counts of 40 and 10 give
  // 100% and 25%. The 1 keeps Math.max from returning -Infinity on an empty list.
  const largest = Math.max(1, ...languages.map(({ n }) => n));
  return languages.map(({ label, color, n }) => (
    <p key={label} className="cv-bar" style={hue(color)}>
      <span className="cv-bar-label">{label}</span>
      <span className="cv-track">
        <i style={{ width: `${(100 * n) / largest}%` }} />
      </span>
      <small className="cv-bar-count">{n}</small>
    </p>
  ));
}

/**
 * Shows the files in the order given, each with its symbols; the symbols are keys, so they have to
 * be distinct within a file.
 */
function ApiSurface({ api }: Pick<ModuleDocs, "api">) {
  if (api.length === 0) return <p className="cv-muted">No exported symbols detected in this module.</p>;
  return api.map(({ file, symbols }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: files of several folders may have one name
    <div key={index} className="cv-api selectable">
      <span className="cv-api-file">{file}</span>
      {symbols.map((symbol) => (
        <code key={symbol}>{symbol}</code>
      ))}
    </div>
  ));
}
