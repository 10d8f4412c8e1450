/** For finding "José", "Zoë" and "Müller" by the letters that every keyboard has. */
export const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
