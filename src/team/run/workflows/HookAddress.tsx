import { Button } from "../../../app/controls/Button.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { isLocalServerUrl } from "../../../services/browser/localServerUrl.ts";
import { AddressField } from "../AddressField.tsx";

/** The only time that the address can be read. */
export const HookAddress = ({ url, onDone }: { url: string; onDone(): void }) => (
  <SuiteView className="run-column" aria-label="Published">
    <h3>Published</h3>
    <p>
      POST JSON to this URL to start the workflow. It is shown once; copy it now. The JSON fields are
      available as {"{{input.<field>}}"}.
    </p>
    <AddressField label="URL" text={url} />
    {isLocalServerUrl(new URL(url).origin) && (
      <p className="suite-hint">Only applications on this computer reach this address.</p>
    )}
    <div>
      <Button variant="primary" onClick={onDone}>
        Done
      </Button>
    </div>
  </SuiteView>
);
