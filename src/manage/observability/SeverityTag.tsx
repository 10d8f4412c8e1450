/*
 * Shows a severity as a tag; medium and low share a tone, so only the word tells them apart.
 */
import { Tag } from "../../app/controls/Tag.tsx";
import type { Severity } from "../../lib/manage/observability.ts";

const TONES = { critical: "fail", high: "warn", medium: "plain", low: "plain" } as const;

export const SeverityTag = ({ severity }: { severity: Severity }) => (
  <Tag tone={TONES[severity]}>{severity}</Tag>
);
