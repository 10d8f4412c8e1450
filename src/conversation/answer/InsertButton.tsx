import { createContext, useContext } from "react";

/** Where code of an answer can go; null where there is no such place. */
export const InsertCode = createContext<((code: string, language: string) => void) | null>(null);

export function InsertButton({ code, lang }: { code: string; lang: string }) {
  const insert = useContext(InsertCode);
  return (
    insert && (
      <button
        type="button"
        className="code-block-action"
        data-tip="Insert at the cursor"
        onClick={() => insert(code, lang)}
      >
        Insert
      </button>
    )
  );
}
