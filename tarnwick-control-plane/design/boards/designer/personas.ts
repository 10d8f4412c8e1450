/** Whom one can ask for a design. All know the same; each looks at something else first. */
const PERSONAS = {
  designer: ["Designer", "Make one thing clear at first sight, and leave room around it."],
  brand: ["Brand designer", "Keep to the brand's colors, fonts and voice, and change no more than needed."],
  marketing: ["Marketing designer", "Say what people get out of it, and ask them to do one thing."],
  editorial: [
    "Editorial designer",
    "Care for the words: a strong headline, clear steps in size, even spacing.",
  ],
  minimal: ["Minimalist", "Leave out all that isn't needed, and prefer size and space to decoration."],
} as const satisfies Record<string, readonly [name: string, hand: string]>;

/**
 * Derived from the table, so a new entry there is at once a valid persona, in the type and in the
 * list of ids below.
 */
export type Persona = keyof typeof PERSONAS;
/**
 * In the order of the table. The routes build their check of "role" from it.
 */
export const PERSONA_IDS = Object.keys(PERSONAS) as Persona[];

/**
 * Gives out id and name only; the hand stays on the server and reaches the model through handOf.
 */
export const listPersonas = () => PERSONA_IDS.map((id) => ({ id, name: PERSONAS[id][0] }));
export const handOf = (id: Persona): string => PERSONAS[id][1];
