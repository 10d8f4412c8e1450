import { useEffect, useState } from "react";
import { copyToClipboard } from "../../services/clipboard.ts";
import { Icon } from "../icons/Icon.tsx";
import { IconButton } from "./Button.tsx";

const CONFIRMED_MS = 1200;

/** Whether it was copied a moment ago, and what copies it. */
function useCopy(text: string): [copied: boolean, copy: () => void] {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), CONFIRMED_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  return [copied, () => void copyToClipboard(text).then(() => setCopied(true))];
}

interface CopyButtonProps {
  text: string;
  label?: string;
  className?: string;
  withIcon?: boolean;
}

/** Says "Copied" for a moment after it did its work. */
export function CopyButton({ text, label = "Copy", className, withIcon }: CopyButtonProps) {
  const [copied, copy] = useCopy(text);
  return (
    <button type="button" className={className} onClick={copy}>
      {withIcon && <Icon name={copied ? "check" : "copy"} size={14} />}
      <span aria-live="polite">{copied ? "Copied" : label}</span>
    </button>
  );
}

/** A copy button with a pictogram, which turns into a tick. */
export function CopyIconButton({ text, size }: { text: string; size?: number }) {
  const [copied, copy] = useCopy(text);
  return <IconButton icon={copied ? "check" : "copy"} size={size} label="Copy" onClick={copy} />;
}
