import "./chips.css";

/** Added and deleted lines; what is zero is left out. */
export function LineCount({ add, del }: { add: number; del: number }) {
  if (!add && !del) return null;
  return (
    <span className="line-count">
      {add > 0 && <span className="line-count-add">+{add}</span>}
      {del > 0 && <span className="line-count-del">−{del}</span>}
    </span>
  );
}
