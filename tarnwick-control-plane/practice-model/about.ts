export const ABOUT =
  "*I'm Tarnwick's built-in practice model, not an AI: I only follow plain instructions. To connect a real model, start a local model server such as Ollama, or enter any OpenAI-compatible server under [Settings › Models](tarnwick://settings/models).*";

export const HELP = `I didn't find an instruction that I can follow. Try one of these, or several joined by “then”:

- [create hello.py that prints hi](tarnwick://say)
- [replace hi with hello in hello.py](tarnwick://say)
- [run \`python3 hello.py\`](tarnwick://say)
- [read README.md](tarnwick://say)
- [list the files](tarnwick://say)
- [explain this project](tarnwick://say)
- [ask me whether to use tabs or spaces](tarnwick://say)
- [make a plan for the login page](tarnwick://say)`;
