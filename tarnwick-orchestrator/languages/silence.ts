import { processesOf } from "../../system/processes.ts";

const LOOK_MS = 2000;
/** Seconds of a processor between two looks. What only waits needs less. */
const IDLE_S = 0.04;

/** A program that neither answers nor works. */
export class SilentError extends Error {
  constructor() {
    super("It doesn't answer.");
  }
}

const workOf = (program: number) => processesOf(program).reduce((sum, { worked }) => sum + worked, 0);

/**
 * The answer, or a SilentError when the program has done nothing for so long. As long as it works, as on a large project,
 * the answer may take any time.
 */
export function unlessSilent<T>(program: number, answer: Promise<T>, patienceMs: number): Promise<T> {
  return new Promise((resolve, reject) => {
    let worked = Number.POSITIVE_INFINITY;
    // Counted in looks: while the computer sleeps, nobody waits.
    let idleLooks = 0;
    const look = () => {
      const now = workOf(program);
      idleLooks = now - worked > IDLE_S ? 0 : idleLooks + 1;
      worked = now;
      if (idleLooks * LOOK_MS >= patienceMs) end(() => reject(new SilentError()));
    };
    const timer = setInterval(look, LOOK_MS);
    const end = (settle: () => void) => {
      clearInterval(timer);
      settle();
    };
    answer.then(
      (found) => end(() => resolve(found)),
      (error) => end(() => reject(error)),
    );
  });
}
