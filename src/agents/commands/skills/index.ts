export * from "./pinnedSkills.ts";
export * from "./remoteControl.ts";
export * from "./skillCommands.ts";
export * from "./skillModes.ts";
