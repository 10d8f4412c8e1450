/*
 * Keeps one text that can be typed and dictated. Finished phrases are appended to it, while the
 * phrase still being recognised is held apart and joined on for display: "make it" and an interim
 * "blue" show as "make it blue".
 */
import { useEffect, useRef, useState } from "react";
import { isVoiceInputSupported, VoiceDictation } from "../../../services/voiceDictation.ts";

/** What should change, typed or spoken. */
export function useNarration(onProblem: (message: string) => void) {
  const [text, setText] = useState("");
  const [interim, setInterim] = useState("");
  const [listening, setListening] = useState(false);
  const voice = useRef<VoiceDictation | null>(null);
  // Ends a running dictation when the component goes away.
  useEffect(() => () => voice.current?.stop(), []);

  const stop = () => {
    voice.current?.stop();
    setListening(false);
    setInterim("");
  };
  const start = () => {
    const dictation = new VoiceDictation({
      onInterim: setInterim,
      onFinal(phrase) {
        setInterim("");
        // The callback outlives the render that started it, so it must build on the current text,
        // not on a captured one.
        setText((before) => `${before} ${phrase}`.trim());
      },
      onEnd() {
        setListening(false);
        setInterim("");
      },
      onError: onProblem,
    });
    voice.current = dictation;
    dictation.start();
    // Asks the dictation itself, as starting may not have worked.
    setListening(dictation.listening);
  };
  return {
    text,
    shown: interim ? `${text} ${interim}`.trim() : text,
    setText,
    listening,
    supported: isVoiceInputSupported(),
    toggle: () => (listening ? stop() : start()),
    stop,
  };
}
