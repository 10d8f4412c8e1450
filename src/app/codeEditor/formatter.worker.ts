/*
 * Answers each call to the worker with what formatText returns for its code and options.
 */
import { answerCalls } from "../workerCalls.ts";
import { type FormatterRequest, formatText } from "./formatText.ts";

answerCalls(({ code, options }: FormatterRequest) => formatText(code, options));
