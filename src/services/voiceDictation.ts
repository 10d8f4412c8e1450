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

/** Some browsers have the interface without a service behind it, which shows at the first attempt only. */
let serviceMissing = false;
const NO_SERVICE = ["network", "service-not-allowed", "language-not-supported"];

export const isVoiceInputSupported = (): boolean => createSpeechRecognizer() !== null;

/** null where the platform has no speech recognition. */
export function createSpeechRecognizer(): SpeechRecognizer | null {
  if (serviceMissing) return null;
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

/** Ends of a recording that are no faults. */
const SILENT_ERRORS = ["no-speech", "aborted"];
const UNSUPPORTED = "Voice input is not supported in this build.";

function errorMessage(error: string): string {
  if (NO_SERVICE.includes(error)) return UNSUPPORTED;
  return error === "not-allowed" ? "Microphone permission denied." : `Voice input error: ${error}`;
}

export class VoiceDictation {
  private readonly handlers: DictationHandlers;
  private recognizer: SpeechRecognizer | null = null;

  constructor(handlers: DictationHandlers) {
    this.handlers = handlers;
  }

  get listening(): boolean {
    return this.recognizer !== null;
  }

  /** `continuous`: goes on after a pause, until it is stopped. */
  start({ continuous = true } = {}): void {
    if (this.recognizer) return;
    const recognizer = createSpeechRecognizer();
    if (!recognizer) {
      this.handlers.onError?.(UNSUPPORTED);
      return;
    }
    recognizer.lang = navigator.language || "en-US";
    recognizer.continuous = continuous;
    recognizer.interimResults = true;
    recognizer.onresult = (event) => this.receive(event);
    recognizer.onerror = ({ error = "unknown" }) => {
      if (NO_SERVICE.includes(error)) serviceMissing = true;
      if (!SILENT_ERRORS.includes(error)) this.handlers.onError?.(errorMessage(error));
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
      // The recording had ended already.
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
