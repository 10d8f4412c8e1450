/*
 * Shows the results of a cloud run in one section, each kind only if the run has left some. Pages
 * come from `useSessionCanvases`, which also carries out sharing and tells what was copied or went
 * wrong; the recording, screenshots and preview are addresses in the thread's own info. Pages,
 * screenshots and the preview open outside the application, while the recording plays in place.
 */
import { Button } from "../../app/controls/Button.tsx";
import { canvasViewUrl } from "../../services/cloudRuns/index.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import type { CloudThreadInfo } from "../state/types.ts";
import { useSessionCanvases } from "./useSessionCanvases.ts";
import "../steps/toolScreenshots.css";
import "./cloudRun.css";

/** What a run leaves to look at: its pages, a recording, screenshots, and the application itself. */
export function CloudArtifacts({ cloud }: { cloud: CloudThreadInfo }) {
  // `mayShare` governs both the button that shares and the one that unshares; without it pages can
  // still be opened.
  const { sessionId, live, mayShare, videoUrl, screenshots = [], demoUrl } = cloud;
  const { list, copied, error, share } = useSessionCanvases(sessionId, live);
  // Has to stay below the hook, which must run on every render. An error alone doesn't bring up
  // the section: if the pages can't be loaded and there is nothing else, nothing is drawn, and the
  // message appears only beside pages already listed.
  if (!videoUrl && !demoUrl && screenshots.length === 0 && list.length === 0) return null;
  return (
    <section className="cloud-artifacts" aria-label="Results">
      {list.map((canvas) => (
        <div key={canvas.id} className="cloud-canvas">
          <Button
            variant="quiet"
            icon="layers"
            data-tip="Open in your browser"
            onClick={() => void openExternalUrl(canvasViewUrl(canvas))}
          >
            <span>{canvas.title}</span>
          </Button>
          {mayShare && (
            <Button
              variant="quiet"
              data-tip={canvas.share_url ?? "Make a public link and copy it"}
              onClick={() => void share(canvas, true)}
            >
              <span aria-live="polite">
                {copied === canvas.id ? "Link copied" : canvas.shared ? "Copy link" : "Share"}
              </span>
            </Button>
          )}
          {mayShare && canvas.shared && (
            <Button variant="quiet" onClick={() => void share(canvas, false)}>
              Unshare
            </Button>
          )}
        </div>
      ))}
      {error && list.length > 0 && (
        <p className="cloud-error" role="alert">
          {error}
        </p>
      )}
      {videoUrl && (
        // biome-ignore lint/a11y/useMediaCaption: nobody speaks in the recording
        <video src={videoUrl} controls preload="metadata" aria-label="Recording of the run" />
      )}
      {screenshots.length > 0 && (
        <div className="screenshots">
          {screenshots.map((url, index) => (
            <button
              key={url}
              type="button"
              className="screenshot"
              data-tip="Open full size"
              onClick={() => void openExternalUrl(url)}
            >
              <img src={url} alt={`Screenshot ${index + 1}`} loading="lazy" />
            </button>
          ))}
        </div>
      )}
      {demoUrl && (
        <Button icon="globe" onClick={() => void openExternalUrl(demoUrl)}>
          Open the running preview
        </Button>
      )}
    </section>
  );
}
