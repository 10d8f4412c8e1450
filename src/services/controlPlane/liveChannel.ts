/** The socket behind everything that changes while others look at it: messages, boards, flows. */
import { CloudError } from "./client.ts";

export interface LiveMessage {
  type: string;
  [field: string]: unknown;
}

export interface LiveRetry {
  /** Waits grow by up to this share at random, so that a restarted cloud isn't stormed. Default: 0. */
  jitter?: number;
  /** Tries in a row after which the channel stays down. Default: no limit. */
  limit?: number;
  /** An account that gets no ticket (401, 403) isn't tried again. */
  stopOnRefusedTicket?: boolean;
  /** Tries again also after the account has lost its access, which may come back. Default: that is final. */
  afterLostAccess?: boolean;
}

export interface LiveChannelOptions {
  /** Asks for the address of the socket; it is good for one connection. */
  requestTicket(): Promise<{ url: string }>;
  /** An error that this throws doesn't close the channel. */
  onMessage(message: LiveMessage): void;
  onOpenChange?(open: boolean): void;
  retry?: LiveRetry;
  openSocket?: (url: string) => WebSocket;
}

export interface LiveChannel {
  /** Answers whether the message left; without a connection it is dropped. */
  send(message: LiveMessage): boolean;
  close(): void;
}

/** Codes by which the cloud says that the account may not listen. */
const SIGNED_OUT = 4401;
const NO_ACCESS = 4403;
const LONGEST_WAIT_MS = 30_000;
/** Whoever shares something again does it soon, and the others still have it open. */
const LONGEST_WITHOUT_ACCESS_MS = 4000;

/** After a sleep or a change of network, a dead connection looks open for minutes: so it is asked for a sign of life. */
const ASK_MS = 15_000;
const ANSWER_MS = 5000;

/** Connects at once, and again whenever the connection is lost. */
export function openLiveChannel(options: LiveChannelOptions): LiveChannel {
  const { requestTicket, onMessage, onOpenChange, retry = {} } = options;
  const openSocket = options.openSocket ?? ((url) => new WebSocket(url));
  let socket: WebSocket | null = null;
  let tries = 0;
  let longestWait = LONGEST_WAIT_MS;
  let isClosed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let answerTimer: ReturnType<typeof setTimeout> | undefined;

  const askTimer = setInterval(() => {
    const asked = socket;
    if (asked?.readyState !== WebSocket.OPEN) return;
    asked.send('{"type":"ping"}');
    clearTimeout(answerTimer);
    answerTimer = setTimeout(() => {
      if (socket !== asked) return;
      asked.onclose = null;
      asked.close();
      loseConnection();
    }, ANSWER_MS);
  }, ASK_MS);

  const loseConnection = (code?: number) => {
    // Whoever closed it may have opened the next one already.
    if (isClosed) return;
    socket = null;
    onOpenChange?.(false);
    if (code === NO_ACCESS) longestWait = LONGEST_WITHOUT_ACCESS_MS;
    if (code === SIGNED_OUT || (code === NO_ACCESS && !retry.afterLostAccess)) return;
    connectLater();
  };

  async function connect(): Promise<void> {
    let opened: WebSocket;
    try {
      const { url } = await requestTicket();
      if (isClosed) return;
      opened = openSocket(url);
    } catch (error) {
      if (!(retry.stopOnRefusedTicket && isRefusal(error))) connectLater();
      return;
    }
    socket = opened;
    opened.onopen = () => {
      tries = 0;
      longestWait = LONGEST_WAIT_MS;
      onOpenChange?.(true);
    };
    opened.onmessage = ({ data }) => {
      clearTimeout(answerTimer);
      try {
        const message = JSON.parse(data) as LiveMessage;
        if (message.type !== "pong") onMessage(message);
      } catch (error) {
        console.error(error);
      }
    };
    opened.onclose = ({ code }) => loseConnection(code);
  }

  function connectLater(): void {
    if (isClosed || tries >= (retry.limit ?? Number.POSITIVE_INFINITY)) return;
    const delay = Math.min(longestWait, 1000 * 2 ** tries);
    timer = setTimeout(connect, Math.round(delay * (1 + (retry.jitter ?? 0) * Math.random())));
    tries += 1;
  }

  void connect();
  return {
    send(message) {
      if (socket?.readyState !== WebSocket.OPEN) return false;
      socket.send(JSON.stringify(message));
      return true;
    },
    close() {
      isClosed = true;
      clearTimeout(timer);
      clearTimeout(answerTimer);
      clearInterval(askTimer);
      socket?.close(1000);
      socket = null;
    },
  };
}

const isRefusal = (error: unknown) =>
  error instanceof CloudError && (error.status === 401 || error.status === 403);
