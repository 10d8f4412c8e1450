/** The widget's types leave it out. */
export interface Typing {
  onWillType(listener: (text: string) => void): void;
  onDidType(listener: (text: string) => void): void;
}
