import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { TextField } from "../../app/controls/TextField.tsx";

/** An address to be entered elsewhere. */
export const AddressField = ({ label, text }: { label: string; text: string }) => (
  <div className="run-address">
    <TextField label={label} readOnly value={text} onFocus={({ target }) => target.select()} />
    <CopyButton className="btn is-secondary" text={text} />
  </div>
);
