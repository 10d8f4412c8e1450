/** The part of the X11 client that the shell uses. */
declare module "x11" {
  // The result counts only when the error is null or undefined.
  type Callback<T = unknown> = (error: Error | null | undefined, result: T) => void;

  export interface XEvent {
    name: string;
    keycode: number;
    /**
     * The state of the modifiers as bits, locks included: Control with Caps Lock is 4 | 2 = 6,
     * which x11Desktop.ts reduces to 4.
     */
    buttons: number;
    rootx: number;
    rooty: number;
  }

  export interface XClient {
    atoms: Record<string, number>;
    InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void;
    /**
     * Offset and length count units of four bytes, so a length of 4096 reads up to 16384 bytes.
     */
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      callback: Callback<{ type: number; data: Buffer }>,
    ): void;
    ChangeProperty(
      mode: 0,
      window: number,
      name: number,
      type: number,
      width: 8 | 32,
      data: number[] | Buffer,
      callback: Callback,
    ): void;
    SendClientMessage(
      to: number,
      window: number,
      type: number,
      width: 32,
      data: number[],
      callback: Callback,
    ): void;
    /**
     * Row i belongs to keycode first + i: from 8 on, row 2 is keycode 10.
     */
    GetKeyboardMapping(first: number, count: number, callback: Callback<number[][]>): void;
    GrabKey(
      window: number,
      ownerEvents: 0 | 1,
      modifiers: number,
      keycode: number,
      pointerMode: 1,
      keyboardMode: 1,
      callback: Callback,
    ): void;
    /**
     * Takes the keycode before the modifiers, the other way round from GrabKey. Both are numbers,
     * so the compiler doesn't notice a swap.
     */
    UngrabKey(window: number, keycode: number, modifiers: number, callback: Callback): void;
    on(event: "event", listener: (event: XEvent) => void): void;
    on(event: "error" | "end", listener: (error?: Error) => void): void;
    terminate(): void;
    stream: import("node:net").Socket;
  }

  export interface XDisplay {
    client: XClient;
    screen: { root: number }[];
    min_keycode: number;
    max_keycode: number;
  }

  const x11: {
    createClient(callback: Callback<XDisplay>): void;
  };
  export default x11;
}
