import { type ComponentPropsWithRef, type ReactNode, useId } from "react";
import { Icon, type IconName } from "../icons/Icon.tsx";
import "./textField.css";

interface FieldFrameProps {
  /** Visible label; use `aria-label` where there is no room for one. */
  label?: ReactNode;
  hint?: ReactNode;
  /** Why the value can't be used; takes the hint's place. */
  error?: ReactNode;
}

export interface TextFieldProps extends FieldFrameProps, ComponentPropsWithRef<"input"> {
  icon?: IconName;
}

export function TextField({ label, hint, error, icon, className = "", ...rest }: TextFieldProps) {
  const ids = useFieldIds(rest.id, error ?? hint);
  return (
    <div className={`field ${className}`}>
      {label && <label htmlFor={ids.id}>{label}</label>}
      <div className="field-box">
        {icon && <Icon name={icon} size={14} />}
        <input
          type="text"
          spellCheck={false}
          autoComplete="off"
          {...rest}
          id={ids.id}
          aria-describedby={ids.noteId}
          aria-invalid={error ? true : undefined}
        />
      </div>
      <FieldNote id={ids.noteId} hint={hint} error={error} />
    </div>
  );
}

export type TextAreaProps = FieldFrameProps & ComponentPropsWithRef<"textarea">;

export function TextArea({ label, hint, error, className = "", ...rest }: TextAreaProps) {
  const ids = useFieldIds(rest.id, error ?? hint);
  return (
    <div className={`field ${className}`}>
      {label && <label htmlFor={ids.id}>{label}</label>}
      <div className="field-box">
        <textarea
          rows={4}
          {...rest}
          id={ids.id}
          aria-describedby={ids.noteId}
          aria-invalid={error ? true : undefined}
        />
      </div>
      <FieldNote id={ids.noteId} hint={hint} error={error} />
    </div>
  );
}

function useFieldIds(given: string | undefined, note: ReactNode) {
  const made = useId();
  const id = given ?? made;
  return { id, noteId: note ? `${id}-note` : undefined };
}

function FieldNote({ id, hint, error }: { id?: string; hint?: ReactNode; error?: ReactNode }) {
  if (error)
    return (
      <p id={id} className="field-note is-error" role="alert">
        {error}
      </p>
    );
  return hint ? (
    <p id={id} className="field-note">
      {hint}
    </p>
  ) : null;
}
