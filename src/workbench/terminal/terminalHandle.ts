/** What the bar above a terminal does with it, whichever kind it is. */
export interface TerminalHandle {
  focus(): void;
  /** Puts a command there without running it. */
  type(text: string): void;
  /** Adds to what is typed already. */
  insert(text: string): void;
  fail(message: string): void;
  /** The commands that run in it. */
  running(): Promise<string[]>;
}
