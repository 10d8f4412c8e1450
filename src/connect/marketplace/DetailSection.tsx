/*
 * Renders one titled section of an item's page, with a count after the title that shows even when
 * 0.
 */
import type { ReactNode } from "react";
import "./marketplace.css";

export const DetailSection = ({
  title,
  count,
  children,
}: {
  title: string;
  count?: number;
  children: ReactNode;
}) => (
  <section className="market-section" aria-label={title}>
    <h3>
      {title} {count !== undefined && <span className="market-count">{count}</span>}
    </h3>
    {children}
  </section>
);
