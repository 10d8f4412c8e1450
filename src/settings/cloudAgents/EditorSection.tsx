/*
 * Frames a group of fields as a section whose title serves as both heading and accessible name.
 */
import type { ReactNode } from "react";

interface EditorSectionProps {
  title: string;
  hint?: string;
  children: ReactNode;
}

export const EditorSection = ({ title, hint, children }: EditorSectionProps) => (
  <section className="cloud-section" aria-label={title}>
    <h3>{title}</h3>
    {hint && <p className="cloud-hint">{hint}</p>}
    {children}
  </section>
);
