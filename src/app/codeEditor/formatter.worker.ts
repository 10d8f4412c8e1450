import { type FormatterAnswer, type FormatterRequest, formatText } from "./formatText.ts";

self.onmessage = async ({ data }: MessageEvent<FormatterRequest>) => {
  const { id, code, parser, options } = data;
  const answer: FormatterAnswer = await formatText(code, parser, options).then(
    (result) => ({ id, result }),
    (error: unknown) => ({ id, error: error instanceof Error ? error.message : String(error) }),
  );
  self.postMessage(answer);
};
