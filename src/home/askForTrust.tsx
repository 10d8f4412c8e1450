import { Icon } from "../app/icons/Icon.tsx";
import { confirmAction } from "../app/notices/notices.ts";
import "./askForTrust.css";

/** The question comes up over the whole window and waits for its answer. */
export const askForTrust = (root: string): Promise<boolean> =>
  confirmAction({
    title: "Do you trust this folder?",
    message: (
      <div className="trust">
        <Icon name="lock" size={18} />
        <div>
          <p>
            Agents can read and modify files and run commands in this folder. Only continue if you trust its
            contents.
          </p>
          <code>{root}</code>
        </div>
      </div>
    ),
    confirmLabel: "Yes, trust folder",
  });
