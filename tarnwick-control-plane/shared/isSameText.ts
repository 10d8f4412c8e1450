import { timingSafeEqual } from "node:crypto";

/** Takes as long whatever differs: for signatures and passwords. */
export const isSameText = (a: string, b: string): boolean => {
  const [left, right] = [Buffer.from(a), Buffer.from(b)];
  return left.length === right.length && timingSafeEqual(left, right);
};
