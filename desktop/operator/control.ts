/** What computer use needs of the machine: eyes, hands and the user's permission for both. */
import type { OperatorPermissions } from "../../src/lib/bridgeTypes.ts";
import type { KeyChord, Point } from "./operatorCore.ts";

export interface OperatorScreenshot {
  /** PNG in Base64. */
  data: string;
  /** The image's pixels. */
  width: number;
  height: number;
  /** Screen points per image pixel. */
  scale: number;
}

/** Places are screen points. */
export type InputCommand =
  | ({ kind: "click"; button: "left" | "right"; clicks: number } & Point)
  | ({ kind: "scroll"; dy: number } & Point)
  | ({ kind: "key" } & KeyChord)
  | { kind: "paste"; text: string };

export interface ComputerControl {
  readonly isSupported: boolean;
  permissions(): Promise<OperatorPermissions>;
  /** Makes the system ask the user. */
  requestPermission(kind: "accessibility" | "screen"): Promise<void>;
  capture(): Promise<OperatorScreenshot>;
  /** The name of the application in front, "" when it can't be told. */
  frontApp(): Promise<string>;
  input(command: InputCommand): Promise<void>;
  openApp(name: string): Promise<void>;
  pause(milliseconds: number): Promise<void>;
}
