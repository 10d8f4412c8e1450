import type { SessionEvent } from "../../lib/sessionEvents.ts";
import {
  isOnOtherComputer,
  onOrchestratorOverrideChanged,
  openSessionStream,
} from "../../services/orchestrator/index.ts";
import { endsSession } from "../session/fold.ts";

const MAX_RECONNECTS = 6;
const reconnectDelay = (attempt: number) => Math.min(1200 * 2 ** attempt, 15_000);
const SILENCE_LIMIT_MS = 75_000;
const WATCHDOG_MS = 15_000;
/** Events are handed on together once per frame: a fast model sends more of them than a screen can show. */
const BATCH_MS = 16;
/** The longer a session, the more each batch costs: the next one waits this many times as long as it took. */
const REST_FACTOR = 8;
const LONGEST_BATCH_MS = 250;

export interface StreamHandlers {
  onEvents(events: SessionEvent[]): void;
  /** The stream could not be brought back. */
  onLost(): void;
}

interface Stream {
  sessionId: string;
  handlers: StreamHandlers;
  /** Absent while waiting for the next attempt. */
  socket?: WebSocket;
  ended: boolean;
  reconnects: number;
  lastEventAt: number;
  batch: SessionEvent[];
  batchMs: number;
  batchTimer?: ReturnType<typeof setTimeout>;
  reconnectTimer?: ReturnType<typeof setTimeout>;
}

/** Keeps the one event stream of each running session alive, by fleet id. */
export class SessionStreams {
  private readonly streams = new Map<string, Stream>();
  private watchdog: ReturnType<typeof setInterval> | undefined;
  private stopListening: (() => void) | undefined;

  open(id: string, sessionId: string, handlers: StreamHandlers): void {
    this.close(id);
    const stream: Stream = {
      sessionId,
      handlers,
      ended: false,
      reconnects: 0,
      lastEventAt: Date.now(),
      batch: [],
      batchMs: BATCH_MS,
    };
    this.streams.set(id, stream);
    this.watchdog ??= setInterval(() => this.closeSilent(), WATCHDOG_MS);
    // Another computer that was away is there again.
    this.stopListening ??= onOrchestratorOverrideChanged(() => this.connectWaiting());
    this.connect(id, stream);
  }

  /** Forgets the stream first, so that the socket's end changes nothing. */
  close(id: string): void {
    const stream = this.streams.get(id);
    if (!stream) return;
    this.flush(id, stream);
    this.streams.delete(id);
    clearTimeout(stream.batchTimer);
    clearTimeout(stream.reconnectTimer);
    stream.socket?.close();
  }

  dispose(): void {
    clearInterval(this.watchdog);
    this.watchdog = undefined;
    this.stopListening?.();
    this.stopListening = undefined;
    for (const id of [...this.streams.keys()]) this.close(id);
  }

  private connect(id: string, stream: Stream): void {
    stream.lastEventAt = Date.now();
    const socket = openSessionStream(
      stream.sessionId,
      (event) => {
        if (stream.socket === socket) this.receive(id, stream, event);
      },
      () => {
        if (stream.socket === socket) this.reconnect(id, stream);
      },
    );
    stream.socket = socket;
  }

  private receive(id: string, stream: Stream, event: SessionEvent): void {
    if (this.streams.get(id) !== stream) return;
    stream.reconnects = 0;
    stream.lastEventAt = Date.now();
    if (endsSession(event)) stream.ended = true;
    stream.batch.push(event);
    stream.batchTimer ??= setTimeout(() => this.flush(id, stream), stream.batchMs);
  }

  private flush(id: string, stream: Stream): void {
    clearTimeout(stream.batchTimer);
    stream.batchTimer = undefined;
    const events = stream.batch;
    stream.batch = [];
    if (events.length === 0 || this.streams.get(id) !== stream) return;
    const start = performance.now();
    stream.handlers.onEvents(events);
    const rest = (performance.now() - start) * REST_FACTOR;
    stream.batchMs = Math.min(LONGEST_BATCH_MS, Math.max(BATCH_MS, rest));
  }

  private reconnect(id: string, stream: Stream): void {
    this.flush(id, stream);
    stream.socket = undefined;
    if (stream.ended || this.streams.get(id) !== stream) return;
    if (stream.reconnects >= MAX_RECONNECTS && !isOnOtherComputer(stream.sessionId)) {
      this.streams.delete(id);
      stream.handlers.onLost();
      return;
    }
    const delay = reconnectDelay(stream.reconnects++);
    stream.reconnectTimer = setTimeout(() => {
      if (this.streams.get(id) === stream) this.connect(id, stream);
    }, delay);
  }

  private connectWaiting(): void {
    for (const [id, stream] of this.streams) {
      if (stream.socket || stream.ended) continue;
      clearTimeout(stream.reconnectTimer);
      this.connect(id, stream);
    }
  }

  private closeSilent(): void {
    const now = Date.now();
    for (const [id, stream] of this.streams) {
      const { socket } = stream;
      if (stream.ended || !socket || now - stream.lastEventAt < SILENCE_LIMIT_MS) continue;
      // A dead connection may take minutes to report its end: go on without waiting for it.
      stream.socket = undefined;
      socket.close();
      this.reconnect(id, stream);
    }
  }
}
