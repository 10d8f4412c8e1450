/** Speech to text by the platform, for prompt fields. */

interface SpeechAlternatives extends ArrayLike<{ transcript: string }> {
  isFinal: boolean;
}
export interface SpeechResultEvent {
  /** The first result that changed. */
  resultIndex: number;
  results: ArrayLike<SpeechAlternatives>;
}
export interface SpeechRecognizer {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onresult: ((event: SpeechResultEvent) => void) | null;
  onerror: ((event: { error?: string }) => void) | null;
  onend: (() => void) | null;
  start(): void;
  stop(): void;
}

type RecognizerClass = new () => SpeechRecognizer;

/** null where the platform has no speech recognition. */
export function createSpeechRecognizer(): SpeechRecognizer | null {
  const { SpeechRecognition, webkitSpeechRecognition } = globalThis as {
    SpeechRecognition?: RecognizerClass;
    webkitSpeechRecognition?: RecognizerClass;
  };
  const Recognizer = SpeechRecognition ?? webkitSpeechRecognition;
  return Recognizer ? new Recognizer() : null;
}

export interface DictationHandlers {
  /** Words that may still change. */
  onInterim?(text: string): void;
  onFinal?(text: string): void;
  onError?(message: string): void;
  onEnd?(): void;
}

/** Ends of a recording that are no faults: silence, and a platform without a recognition service. */
const SILENT_ERRORS = ["no-speech", "aborted", "network"];
const DENIED = ["not-allowed", "service-not-allowed"];

export class VoiceDictation {
  private readonly handlers: DictationHandlers;
  private recognizer: SpeechRecognizer | null = null;

  constructor(handlers: DictationHandlers) {
    this.handlers = handlers;
  }

  get listening(): boolean {
    return this.recognizer !== null;
  }

  start(): void {
    if (this.recognizer) return;
    const recognizer = createSpeechRecognizer();
    if (!recognizer) {
      this.handlers.onError?.("Voice input is not supported in this build.");
      return;
    }
    recognizer.lang = navigator.language || "en-US";
    recognizer.continuous = true;
    recognizer.interimResults = true;
    recognizer.onresult = (event) => this.receive(event);
    recognizer.onerror = ({ error = "unknown" }) => {
      if (SILENT_ERRORS.includes(error)) return;
      this.handlers.onError?.(
        DENIED.includes(error) ? "Microphone permission denied." : `Voice input error: ${error}`,
      );
    };
    recognizer.onend = () => {
      // A recording that was started since goes on.
      if (this.recognizer && this.recognizer !== recognizer) return;
      this.recognizer = null;
      this.handlers.onEnd?.();
    };
    this.recognizer = recognizer;
    try {
      recognizer.start();
    } catch {
      this.recognizer = null;
    }
  }

  stop(): void {
    const recognizer = this.recognizer;
    this.recognizer = null;
    try {
      recognizer?.stop();
    } catch {
      // It had ended already.
    }
  }

  private receive({ resultIndex, results }: SpeechResultEvent): void {
    let interim = "";
    for (const result of Array.from(results).slice(resultIndex)) {
      const transcript = result[0]?.transcript ?? "";
      if (result.isFinal) this.handlers.onFinal?.(transcript.trim());
      else interim += transcript;
    }
    if (interim.trim()) this.handlers.onInterim?.(interim.trim());
  }
}
