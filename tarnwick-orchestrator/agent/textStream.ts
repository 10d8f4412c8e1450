const PAUSE_MS = 40;

/** Joins the model's small pieces into fewer events, without a delay that anyone would notice. */
export class TextStream {
  readonly #send: (text: string) => void;
  #text = "";
  #timer: NodeJS.Timeout | null = null;

  constructor(send: (text: string) => void) {
    this.#send = send;
  }

  add(text: string): void {
    this.#text += text;
    this.#timer ??= setTimeout(() => this.flush(), PAUSE_MS);
  }

  flush(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    if (this.#text) this.#send(this.#text);
    this.#text = "";
  }
}
