/*
 * Shows a caught value as an alert in place of the drawing that failed. Reloading the page is
 * offered in each case, trying again only if the caller passes a callback for it.
 */
import { Button } from "../controls/Button.tsx";
import "./errorScreen.css";

interface ErrorScreenProps {
  error: unknown;
  /** Offered where drawing again may help. */
  onRetry?(): void;
}

/** Takes the place of what could not be drawn. */
export function ErrorScreen({ error, onRetry }: ErrorScreenProps) {
  return (
    <div className="error-screen" role="alert">
      <div className="error-card">
        <h1>Something went wrong</h1>
        <p className="selectable">{errorText(error)}</p>
        <div className="error-actions">
          {onRetry && <Button onClick={onRetry}>Try again</Button>}
          <Button variant="primary" onClick={() => location.reload()}>
            Reload
          </Button>
        </div>
      </div>
    </div>
  );
}

/**
 * Anything can be thrown, not only an Error. An Error with an empty message falls through to
 * String(), which gives its name, while null, undefined or an empty string gives "Unknown error".
 */
function errorText(error: unknown): string {
  if (error instanceof Error && error.message) return error.message;
  return error ? String(error) : "Unknown error";
}
