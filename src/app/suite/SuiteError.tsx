import { Button } from "../controls/Button.tsx";
import { Icon } from "../icons/Icon.tsx";
import "./suite.css";

interface SuiteErrorProps {
  text: string | null;
  /** Saves again what was entered and couldn't be saved. */
  onSaveAgain?: (() => void) | undefined;
}

/** Why the last action or load of a page failed. */
export const SuiteError = ({ text, onSaveAgain }: SuiteErrorProps) =>
  text && (
    <p className="suite-error selectable" role="alert">
      <Icon name="circle-alert" size={14} />
      {text}
      {onSaveAgain && (
        <Button variant="quiet" onClick={onSaveAgain}>
          Save again
        </Button>
      )}
    </p>
  );
