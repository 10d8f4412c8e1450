import type { QueryKey } from "@tanstack/react-query";
import { type ColumnPart, type EarlierCards, NEWEST, withEarlier } from "../../../lib/newest.ts";
import { useCloudQuery } from "../../useCloudQuery.ts";

/** Sorts before every closing. */
const EVER = "0";

/** By column; at first there are none. */
export type Parts = Partial<Record<string, ColumnPart>>;

interface LoadedColumn {
  id: string;
  cards: readonly unknown[];
  earlier?: EarlierCards | undefined;
}

/**
 * A board whose long columns come with their newest cards. From then on these parts only grow, so that nothing leaves
 * the board or moves on it because of what others finish.
 */
export function useBoardQuery<Board extends { columns: readonly LoadedColumn[] }>(
  key: QueryKey,
  load: (parts: Parts) => Promise<Board>,
  options?: { keepsAnswer: boolean },
) {
  const { data, error, act, reload, reloadBy } = useCloudQuery<{ board: Board; parts: Parts }>(
    key,
    async (_signal, last) => {
      const board = await load(last?.parts ?? {});
      const parts = board.columns.map((column) => [column.id, nextPart(column, last?.parts[column.id])]);
      return { board, parts: Object.fromEntries(parts) };
    },
    options,
  );
  const showEarlier = (id: string) => {
    if (!data) return;
    const shown = data.board.columns.find((column) => column.id === id)?.cards.length ?? 0;
    void reloadBy({ ...data, parts: { ...data.parts, [id]: { newest: withEarlier(shown) } } });
  };
  return { data: data?.board, error, act, reload, showEarlier };
}

function nextPart({ cards, earlier }: LoadedColumn, { newest } = { newest: NEWEST }): ColumnPart {
  // In a window that is open for weeks.
  const hasGrownLong = cards.length > withEarlier(newest);
  return hasGrownLong ? { newest } : { newest, since: earlier?.until ?? EVER };
}
