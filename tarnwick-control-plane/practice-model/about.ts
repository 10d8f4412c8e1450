export const ABOUT =
  "*I'm Tarnwick's built-in practice model, not an AI: I only follow plain instructions. To connect a real model, start a local model server such as Ollama, or enter any OpenAI-compatible server as described under Help › Documentation.*";

export const HELP = `I didn't find an instruction that I can follow. Try one of these, or several joined by “then”:

- create hello.py that prints hi
- replace hi with hello in hello.py
- run \`python3 hello.py\`
- read README.md
- search for TODO
- ask me whether to use tabs or spaces
- make a plan for the login page`;
