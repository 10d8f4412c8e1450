/** Cards that are laid out together, once one of them comes near the screen. */
export const GROUP = 25;

/** The number of each card's group. */
export type Groups = ReadonlyMap<string, number>;

/**
 * Each card stays in its group, whatever others do above it: one that changes its group is drawn anew, and then the
 * browser can't hold it in its place on the screen.
 */
export function groupCards(cards: readonly { id: string }[], former: Groups): Groups {
  const groups = new Map<string, number>();
  const begun = new Set<number>();
  let newest = Math.max(0, ...former.values());
  let group = 0;
  let size = GROUP;
  for (const [index, { id }] of cards.entries()) {
    const own = former.get(id) ?? 0;
    const next = former.get(cards[index + 1]?.id ?? id) ?? own;
    // One that stands alone among others was moved there.
    const beginsOwn = own > 0 && own === next && !begun.has(own);
    if (beginsOwn || (size >= GROUP && own !== group)) {
      group = beginsOwn ? own : ++newest;
      begun.add(group);
      size = 0;
    }
    groups.set(id, group);
    size += 1;
  }
  return groups;
}
