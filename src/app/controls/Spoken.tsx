import { useEffect, useRef, useState } from "react";
import "./spoken.css";

/** Long enough for a screen reader to take it up. */
const STAY_MS = 3000;

/**
 * News for screen readers. It stays on the page as long as what it tells about, for only a region that was there before
 * is heard. What has been said leaves it, or it would be read a second time; what it begins with is no news.
 */
export function Spoken({ text }: { text: string }) {
  const [said, setSaid] = useState("");
  const last = useRef(text);
  useEffect(() => {
    if (text === last.current) return;
    last.current = text;
    setSaid(text);
    const timer = setTimeout(() => setSaid(""), STAY_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return (
    <p className="spoken" role="status">
      {said}
    </p>
  );
}
