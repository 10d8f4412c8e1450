/*
 * Draws one-line and many-line text inputs inside a common frame of label, box and note. The frame
 * settles the id first and hands the control its attributes through a render function, so label,
 * control and note refer to the same ids. The value stays with the caller, whose props go on to
 * the native element.
 */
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
  /** For numbers there is `NumberField`. */
  type?: "text" | "password" | "email" | "url" | "search" | "date" | "time";
}

/**
 * `ids` is spread last, so the id and ARIA attributes of the frame win over those in `rest`; the
 * defaults before `rest` can be replaced by the caller.
 */
export const TextField = ({ label, hint, error, icon, className, ...rest }: TextFieldProps) => (
  <FieldFrame id={rest.id} className={className} label={label} hint={hint} error={error}>
    {(ids) => (
      <>
        {icon && <Icon name={icon} size={14} />}
        <input type="text" spellCheck={false} autoComplete="off" {...rest} {...ids} />
      </>
    )}
  </FieldFrame>
);

export type TextAreaProps = FieldFrameProps & ComponentPropsWithRef<"textarea">;

export const TextArea = ({ label, hint, error, className, ...rest }: TextAreaProps) => (
  <FieldFrame id={rest.id} className={className} label={label} hint={hint} error={error}>
    {(ids) => <textarea rows={4} {...rest} {...ids} />}
  </FieldFrame>
);

interface FrameProps extends FieldFrameProps {
  id: string | undefined;
  className: string | undefined;
  /** Gets what ties the control to its label and its note. */
  children(ids: Pick<ComponentPropsWithRef<"input">, "id" | "aria-describedby" | "aria-invalid">): ReactNode;
}

/**
 * `useId` is called even where an id is given, since hooks must run in the same order on each
 * render. With the id "name" and a hint, the note becomes "name-note".
 */
function FieldFrame({ id: given, className = "", label, hint, error, children }: FrameProps) {
  const made = useId();
  const id = given ?? made;
  const noteId = (error ?? hint) ? `${id}-note` : undefined;
  return (
    <div className={`field ${className}`}>
      {label && <label htmlFor={id}>{label}</label>}
      <div className="field-box">
        {children({ id, "aria-describedby": noteId, "aria-invalid": error ? true : undefined })}
      </div>
      <FieldNote id={noteId} hint={hint} error={error} />
    </div>
  );
}

/**
 * An error is an alert, so that screen readers speak it when it appears; a hint is read just as
 * the description of its control.
 */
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
