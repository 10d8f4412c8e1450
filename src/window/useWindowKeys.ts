/*
 * Turns key presses into actions on the window's frame, its palette and its dock. The hook listens
 * for as long as it is mounted and reads its targets through a ref, so a press meets the current
 * state without a new subscription at each render. One function then tries the keys in turn and
 * answers whether it acted; only then is the browser's own action prevented.
 */
import { useEffect } from "react";
import { onCommandKey, useLatest } from "../app/popup/dismiss.ts";
import { requestDockTool, subscribeCommands } from "../services/buses.ts";
import { moduleForShortcut } from "../services/modules/index.ts";
import { getDock, setDockOpen, toggleDockTerminal } from "../workbench/index.ts";
import { threadAt } from "./tiles.ts";
import type { Frame } from "./useFrame.ts";

interface KeyTargets {
  /** On the screen. */
  shown: boolean;
  frame: Frame;
  paletteOpen: boolean;
  setPaletteOpen(open: boolean): void;
  openFiles(): void;
}

/** Keys that work everywhere in the window. A key that does nothing here keeps its own meaning. */
export function useWindowKeys(targets: KeyTargets): void {
  const latest = useLatest(targets);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (latest.current.shown && actOnKey(event, latest.current)) event.preventDefault();
    };
    return onCommandKey(onKey, { yielding: () => (latest.current.paletteOpen ? 1 : 0) });
  }, [latest]);
  const { shown } = targets;
  // Subscribes only while the window's face is shown; the returned function ends the subscription
  // when it is hidden.
  useEffect(
    () => (shown ? subscribeCommands(() => latest.current.setPaletteOpen(true)) : undefined),
    [shown, latest],
  );
}

function actOnKey(
  event: KeyboardEvent,
  { frame, paletteOpen, setPaletteOpen, openFiles }: KeyTargets,
): boolean {
  if (event.key === "F1") {
    setPaletteOpen(true);
    return true;
  }
  const module = moduleForShortcut(event);
  // A module that stays closed answers false, so the key keeps its own meaning and the tests below
  // aren't tried.
  if (module) return frame.openModule(module);
  // F1 and the module shortcuts are tested above, so Alt rules out only the keys below.
  if (event.altKey) return false;
  const key = event.key.toLowerCase();
  if (key === "k" && !event.shiftKey) {
    setPaletteOpen(!paletteOpen);
    return true;
  }
  // Has to come before the plain "p" below, which doesn't look at Shift.
  if (key === "p" && event.shiftKey) {
    setPaletteOpen(true);
    return true;
  }
  if (key === "p") {
    openFiles();
    return true;
  }
  if (key === "j" && !event.shiftKey) {
    requestDockTool("terminal");
    return true;
  }
  if (key === "`" && !event.shiftKey) {
    toggleDockTerminal();
    return true;
  }
  if (key === "b" && event.shiftKey) {
    setDockOpen(!getDock().open);
    return true;
  }
  // By its place: French keyboards have digits only with Shift.
  const digit = /^(?:Digit|Numpad)([1-9])$/.exec(event.code)?.[1];
  // With main thread "a" and side thread "b", digit 2 gives "b"; digit 3 finds nothing, and the
  // key is left alone.
  const thread =
    frame.view === "home" && !event.shiftKey && digit ? threadAt(frame.tiles, Number(digit)) : undefined;
  if (!thread) return false;
  // The side threads stay: the home view shows each thread once.
  frame.setTiles((tiles) => (thread === tiles.sel ? tiles : { ...tiles, sel: thread }));
  return true;
}
