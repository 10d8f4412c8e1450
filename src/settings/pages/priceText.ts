/** A price as somebody types it, in US dollars. null: none is given. */
export const priceIn = (text: string): number | null => (text.trim() ? Number(text.replace(",", ".")) : null);

export const isPrice = (price: number | null): boolean => price === null || price >= 0;
