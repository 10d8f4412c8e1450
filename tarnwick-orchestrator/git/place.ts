/** The program that carries out orders. */
export const PROCEDURE = new URL("./procedure.ts", import.meta.url);
