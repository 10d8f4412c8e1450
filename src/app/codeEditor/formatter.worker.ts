import { answerCalls } from "../workerCalls.ts";
import { type FormatterRequest, formatText } from "./formatText.ts";

answerCalls(({ code, parser, options }: FormatterRequest) => formatText(code, parser, options));
