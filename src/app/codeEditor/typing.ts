/** The widget's types leave it out. */
export interface Typing {
  onDidType(listener: (text: string) => void): void;
}
