/*
 * Turns speech into composer text. `start` notes the present text and opens a recording; interim
 * words are shown behind `base`, and final ones become part of it. A send phrase stops the
 * recording and sends, while `cancel` restores the noted text. The recording sits in a ref, so
 * that stopping, cancelling and unmounting reach the same one.
 */
import { useEffect, useRef, useState } from "react";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { loadSettings } from "../../../services/settings/appSettings.ts";
import { isVoiceInputSupported, VoiceDictation } from "../../../services/voiceDictation.ts";
import { withoutSendPhrase } from "./spokenSend.ts";
import type { PromptInput } from "./usePromptInput.ts";

export interface Dictation {
  supported: boolean;
  listening: boolean;
  start(options?: { continuous?: boolean }): void;
  /** Words that are still being recognised are added when they come. */
  stop(): void;
  /** Puts the text back as it was. */
  cancel(): void;
}

/** Spoken words, written behind the text of a composer; a phrase of the user's choice sends it. */
export function useDictation(
  input: PromptInput,
  report: (problem: string) => void,
  send: () => void,
): Dictation {
  const [supported, setSupported] = useState(isVoiceInputSupported);
  const [listening, setListening] = useState(false);
  const recording = useRef<{ voice: VoiceDictation; before: string; cancelled: boolean } | null>(null);
  const latest = useLatest({ input, report, send });
  const stop = () => recording.current?.voice.stop();
  useEffect(() => () => recording.current?.voice.stop(), []);

  const start: Dictation["start"] = (options) => {
    if (recording.current?.voice.listening) return;
    const before = latest.current.input.currentText();
    // One space parts the old text from the spoken words; a blank field starts with none.
    let base = before.trim() ? `${before.trimEnd()} ` : "";
    const write = (text: string) => {
      if (!own.cancelled) latest.current.input.write(text);
    };
    const voice = new VoiceDictation({
      onInterim: (text) => write(base + text),
      onFinal: (text) => {
        // Null means that no send phrase was heard, and the words are kept as they are: `Fix it `
        // and `now` give `Fix it now `. An empty string means that the phrase stood alone: nothing
        // is added, but the message is sent.
        const rest = withoutSendPhrase(text, loadSettings().voiceSubmitKeywords);
        base += rest === "" ? "" : `${rest ?? text} `;
        write(base);
        if (rest === null || own.cancelled) return;
        voice.stop();
        latest.current.send();
      },
      onError: (message) => {
        setSupported(isVoiceInputSupported());
        latest.current.report(message);
      },
      onEnd: () => setListening(false),
    });
    // The callbacks above read `own`, so it has to exist before `voice.start` can call them.
    const own = { voice, before, cancelled: false };
    recording.current = own;
    voice.start(options);
    setListening(voice.listening);
  };

  return {
    supported,
    listening,
    start,
    stop,
    cancel: () => {
      const own = recording.current;
      if (!own) return;
      // Set before stopping, since words may still come in afterwards; `write` then ignores them
      // and `onFinal` doesn't send.
      own.cancelled = true;
      own.voice.stop();
      input.write(own.before);
    },
  };
}
