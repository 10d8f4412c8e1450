import type { ReactNode } from "react";
import "./tag.css";

interface TagProps {
  /** Default: "plain". */
  tone?: "plain" | "accent" | "ok" | "warn" | "fail";
  children: ReactNode;
}

/** One word on the state of what it stands beside: "shared", "draft". */
export const Tag = ({ tone = "plain", children }: TagProps) => (
  <span className={`tag is-${tone}`}>{children}</span>
);
