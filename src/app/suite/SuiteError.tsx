import { Icon } from "../icons/Icon.tsx";
import "./suite.css";

/** Why the last action or load of a page failed. */
export const SuiteError = ({ text }: { text: string | null }) =>
  text && (
    <p className="suite-error selectable" role="alert">
      <Icon name="circle-alert" size={14} />
      {text}
    </p>
  );
