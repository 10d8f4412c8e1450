import { useEffect } from "react";
import { useLatest } from "../../../app/popup/dismiss.ts";
import { type ComposerCommand, subscribeComposerCommands } from "../../../services/buses.ts";
import { skillInFront } from "../skillInFront.ts";
import type { HomeComposerState } from "./useHomeComposer.ts";

/** What the palette and the menus ask of the composer. The user goes on in the text box. */
export function useComposerCommands(composer: HomeComposerState): void {
  const latest = useLatest(composer);
  useEffect(
    () =>
      subscribeComposerCommands((command) => {
        obey(command, latest.current);
        latest.current.input.focusEnd();
      }),
    [latest],
  );
}

function obey(command: ComposerCommand, { input, attachments, launch, models }: HomeComposerState): void {
  if (command.type === "mode") launch.set({ mode: command.mode });
  if (command.type === "model") models.setModel(command.id);
  if (command.type === "new-agent") {
    const text = input.currentText().trim();
    // The key opens files or windows elsewhere, so it may be pressed by mistake: ↑ brings the text back.
    if (text || attachments.images.length > 0) input.remember(text, attachments.images);
    input.clear();
    attachments.setImages([]);
    launch.set({ attached: [] });
  }
  if (command.type === "skill") {
    const skill = command.name.replace(/\s+/g, "-").toLowerCase();
    input.writeAndFocus(skillInFront(skill, input.currentText()));
  }
}
