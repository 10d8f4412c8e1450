import type { SalesContact } from "../../lib/manage/sales.ts";

/** "Ann Lee, Buyer · ann@example.com", without what isn't known. */
export const contactText = ({ name, title, email }: Omit<SalesContact, "id">): string =>
  [[name, title].filter(Boolean).join(", "), email].filter(Boolean).join(" · ");
